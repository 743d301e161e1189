// @vitest-environment jsdom

import { beforeEach, expect, it, vi } from "vitest";
import type { PublisherSeat } from "../api/meetingApi";
import { publisherRoomIdAtom } from "../stores/activityState";
import { type PipelineState, presentationAtom, presentedSourceAtom } from "../stores/presentation";
import { selectedSourceAtom } from "../stores/selectedSource";
import { atom, sharedStore } from "../stores/sharedStore";
import { toast } from "../ui/toast";
import type { Pipeline } from "./pipelines/pipeline";
import type { SelectionRequest } from "./selectSource";
import { isFileWithKey, refineSource, resumeSource, switchInRoom } from "./sources";
import { setPublisherRoomId, setSelectedSource } from "./store/presentationSetters";
import { setModeSwitchInProgress } from "./store/streamingGuards";
import { isStoppedByHandAtom } from "./store/streamingState";
import { createTestStreaming, type TestStreamingOptions } from "./testStreaming";

const WINDOW: SelectionRequest = { type: "window", windowId: 7 };
const film = (assetId: string): SelectionRequest => ({
  type: "dam",
  damFile: { assetId, name: `${assetId}.mp4`, damType: "local" },
});
const selected = () => sharedStore.get(selectedSourceAtom);
const presented = () => sharedStore.get(presentedSourceAtom);
const phase = () => sharedStore.get(presentationAtom).phase;
const settle = () => new Promise((resolve) => setTimeout(resolve));

async function presenting(source: SelectionRequest, options?: TestStreamingOptions) {
  const streaming = createTestStreaming(options);
  await streaming.selectSource(source);
  await streaming.toggleStreaming();
  streaming.log.length = 0;
  return streaming;
}

beforeEach(() => {
  for (const level of ["warn", "error", "info"] as const) vi.spyOn(console, level).mockReturnValue();
  vi.spyOn(toast, "warning").mockReturnValue(undefined as never);
});

it.each([true, false])(
  "a start is called off when its film is removed (it has taken it: %s)",
  async (isTaken) => {
    let grantSeat = () => {};
    const seatGranted = new Promise<void>((resolve) => {
      grantSeat = resolve;
    });
    const { selectSource, toggleStreaming, withdraw, log } = createTestStreaming({ seatGranted });
    await selectSource(film("a"));
    const started = toggleStreaming();
    if (isTaken) await settle();
    const withdrawn = withdraw(isFileWithKey("a"));
    grantSeat();
    await Promise.all([started, withdrawn]);
    await settle();
    expect(log).not.toContain("ready");
    expect([selected(), phase()]).toEqual([null, "idle"]);
  },
);

it.each<[waits: string, live: SelectionRequest, next: SelectionRequest]>([
  ["a stored film that waits for its seat", WINDOW, film("a")],
  ["a film that is still being opened", WINDOW, { type: "file", filePath: "/films/a.mp4" }],
  [
    "a film that is still being opened beside a stored one",
    film("b"),
    { type: "file", filePath: "/films/a.mp4" },
  ],
])("%s is removed: what is live goes on", async (_waits, live, next) => {
  let rooms = 0;
  const { selectSource, withdraw, engine, log } = await presenting(live, {
    lockSeat: async () => {
      if (++rooms > 1) await new Promise(() => {});
      return { video_room_id: 1, server: { wsUrl: "ws://gateway" } } as PublisherSeat;
    },
  });
  let giveUp = () => {};
  engine.selectFileSource = (path) => {
    if (path) return new Promise((resolve) => (giveUp = () => resolve({ success: false })));
    giveUp();
    return Promise.resolve({ success: false });
  };
  const picked = selectSource(next);
  await settle();
  await withdraw(isFileWithKey(next.damFile?.assetId ?? next.filePath ?? ""));
  await picked;
  expect(log).toEqual([]);
  expect([phase(), presented(), selected()]).toMatchObject(["live", live, live]);
});

it("a film that was being opened when a start went live, and is removed, ends if viewers see it", async () => {
  let grantSeat = () => {};
  const seatGranted = new Promise<void>((resolve) => (grantSeat = resolve));
  const { selectSource, toggleStreaming, withdraw, engine } = createTestStreaming({ seatGranted });
  await selectSource(WINDOW);
  const started = toggleStreaming();
  await settle();
  let open = () => {};
  const openFile = engine.selectFileSource;
  engine.selectFileSource = async (path) => {
    if (!path) return { success: false };
    // Too late to be given up.
    await new Promise<void>((resolve) => (open = resolve));
    return openFile?.(path) ?? { success: false };
  };
  const picked = selectSource({ type: "file", filePath: "/films/a.mp4" });
  grantSeat();
  await started;
  const withdrawn = withdraw(isFileWithKey("/films/a.mp4"));
  open();
  await Promise.all([picked, withdrawn]);
  expect([phase(), presented(), selected()]).toEqual(["idle", null, null]);
});

it.each<[outcome: string, windowId: number, shown: object | null]>([
  ["goes on with the new source", 8, { type: "window", windowId: 8 }],
  ["ends when the new source is refused", 11, null],
])("the film on air is removed during a switch: the presentation %s", async (_outcome, windowId, shown) => {
  const { selectSource, withdraw } = await presenting(film("a"));
  const switched = selectSource({ type: "window", windowId });
  while (phase() !== "switching") await Promise.resolve();
  await Promise.all([switched, withdraw(isFileWithKey("a"))]);
  expect([presented(), selected()]).toEqual([shown, shown].map((one) => one && expect.objectContaining(one)));
});

it.each(["confirm", "refuse"] as const)(
  "a film may still be on air until the room has answered a switch: %s",
  async (answer) => {
    const { withdraw, log } = await presenting(film("a"));
    const change = switchInRoom(film("b"));
    const withdrawn = withdraw(isFileWithKey("a"));
    await settle();
    expect(log).toEqual([]);
    change[answer]();
    await withdrawn;
    expect(log).toEqual(answer === "confirm" ? [] : ["release 1"]);
    expect(selected()).toEqual(answer === "confirm" ? film("b") : null);
  },
);

it("ends when the engine has lost what it presents, but not while it changes the source itself", async () => {
  const { clearEngine, log } = await presenting(WINDOW);
  setModeSwitchInProgress(true);
  await clearEngine();
  expect([phase(), selected()]).toMatchObject(["live", WINDOW]);
  setModeSwitchInProgress(false);
  await clearEngine();
  await vi.waitFor(() => expect(phase()).toBe("idle"));
  expect([log, selected()]).toEqual([["release 1", "stop engine"], null]);
  expect(toast.warning).toHaveBeenCalledOnce();
  expect(sharedStore.get(isStoppedByHandAtom)).toBe(false);
});

it.each<[gone: string, source: SelectionRequest]>([
  ["window was closed", WINDOW],
  ["screen was disconnected", { type: "screen", displayId: 1 }],
  ["output ended", { type: "premiere" }],
])("the presenter, who looks at the meeting, is told that the %s", async (gone, source) => {
  const { clearEngine } = createTestStreaming();
  setPublisherRoomId("1", source);
  await clearEngine();
  const [, body] = vi.mocked(toast.warning).mock.lastCall ?? [];
  expect(body).toContain(gone);
});

it("a window that closes during a switch to a film doesn't end the film", async () => {
  const { clearEngine, selectSource, log } = await presenting(WINDOW, {
    releaseSeat: async () => void (await clearEngine()),
  });
  await selectSource(film("a"));
  expect([presented(), selected(), log.at(-1)]).toEqual([film("a"), film("a"), "ready"]);
});

it("a film's next version doesn't take over its thumbnail", async () => {
  const { selectSource } = createTestStreaming();
  const version = (assetId: string) =>
    ({ type: "dam", damFile: { assetId, name: "a.mp4", damType: "local" } }) as const;
  await selectSource({ ...version("1"), thumbnailUrl: "/1.jpg" });
  await selectSource(version("1"));
  expect(selected()?.thumbnailUrl).toBe("/1.jpg");
  await selectSource(version("2"));
  expect(selected()?.thumbnailUrl).toBeUndefined();
});

it("a film that is taken up again after a reload leaves a newer choice alone", () => {
  const { log } = createTestStreaming();
  setSelectedSource(film("new"));
  resumeSource("1", film("a"));
  refineSource(isFileWithKey("a"), { thumbnailUrl: "/a.jpg" });
  expect(log).toEqual([]);
  expect([selected(), presented()]).toEqual([film("new"), { ...film("a"), thumbnailUrl: "/a.jpg" }]);
});

it.each([
  { how: "superseded", isKept: false },
  { how: "refused", isKept: true },
] as const)(
  "the service has ended it ($how): the console's selection stays: $isKept",
  async ({ how, isKept }) => {
    const { end } = await presenting(WINDOW);
    await end({ how });
    expect([sharedStore.get(publisherRoomIdAtom), selected() !== null]).toEqual([null, isKept]);
  },
);

it.each([
  { how: "refused", reason: "seat_lost", endReason: "connection-lost" },
  { how: "released", reason: undefined, endReason: "stop" },
  { how: "released", reason: "present-revoked", endReason: "seat-released" },
] as const)(
  "the pipeline of a seat that is $how ($reason) learns why: $endReason",
  async ({ how, reason, endReason }) => {
    const { addPipeline, end } = createTestStreaming();
    const stop = vi.fn().mockResolvedValue(undefined);
    const stateAtom = atom<PipelineState>("live");
    addPipeline({ name: "screenshare", stateAtom, stop } as unknown as Pipeline);
    await end({ how, reason });
    sharedStore.set(stateAtom, "idle");
    expect(stop.mock.calls).toEqual([[endReason]]);
  },
);
