import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { JOIN_TIMEOUT_TEXT } from "../../src/shared/streamingStatus";
import { ApiError, NO_CONNECTION_TEXT } from "../api/errors";
import type { PublisherSeat } from "../api/meetingApi";
import { testRefusal as refusal } from "../api/testRefusal";
import { applySecurityDefaults } from "../policy/securityState";
import { publisherRoomIdAtom, streamingLoadingAtom } from "../stores/activityState";
import { desktopBusyReasonAtom } from "../stores/loss";
import { type PipelineState, presentationAtom } from "../stores/presentation";
import { atom, sharedStore } from "../stores/sharedStore";
import type { ConnectionStatus } from "../stores/vocabulary";
import { protectionBlock } from "./protectionBlock";
import type { SelectionRequest } from "./selectSource";
import { streamingStoreActions } from "./store/streamingStoreActions";
import { CrossWorkspaceSupersedeCancelledError } from "./streamingErrors";
import { createTestStreaming as stage } from "./testStreaming";

const WINDOW: SelectionRequest = { type: "window", windowId: 7 };
const BUFFERED: SelectionRequest = {
  type: "dam",
  damFile: { assetId: "a", name: "a.mp4", damType: "local" },
};

const UNPROTECTED = {
  drmEnforced: false,
  drmDefaultOn: false,
  drmCapable: true,
  forensicEnforced: false,
  forensicDefaultOn: false,
  forensicEntitled: true,
};

const startFailed = (reason: string) =>
  `error: Failed to toggle stream: ${reason} / Press Start presenting to try again. If it keeps happening, contact support.`;
const room = () => sharedStore.get(publisherRoomIdAtom);
const isWaiting = () => sharedStore.get(streamingLoadingAtom).isLoading;

beforeEach(() => {
  vi.useFakeTimers();
  for (const level of ["warn", "error", "info"] as const) vi.spyOn(console, level).mockReturnValue();
});
afterEach(() => vi.useRealTimers());

it("starts in the room of the seat, and frees the seat before the video stops", async () => {
  const { toggleStreaming, log, seat } = stage();
  await toggleStreaming();
  expect([room(), isWaiting()]).toEqual(["1", false]);
  expect(seat.publisherServerInfo()).toEqual({ wsUrl: "ws://gateway", roomId: "1" });
  await toggleStreaming();
  expect([room(), isWaiting()]).toEqual([null, false]);
  expect(log).toEqual(["lock 1", "publish 1", "release 1", "stop engine"]);
});

it("sends the watermark before there is a video that could be seen without it", async () => {
  const { startStreaming, log } = stage({ sendWatermark: () => void log.push("watermark") });
  await startStreaming();
  expect(log.slice(0, 3)).toEqual(["lock 1", "watermark", "publish 1"]);
});

it.each<[failure: string, error: unknown, told: string[]]>([
  ["is refused", refusal(500), ["seat kept"]],
  ["meets an outage, and is repeated", new ApiError("Network Error"), []],
  ["finds no seat any more", refusal(404), []],
  ["finds another's seat", refusal(403), []],
])("stops the engine also when the release %s", async (_failure, error, told) => {
  const { toggleStreaming, log } = stage({ releaseSeat: () => Promise.reject(error) });
  await toggleStreaming();
  log.length = 0;
  const stopped = toggleStreaming();
  // The last retry has failed by then.
  await vi.advanceTimersByTimeAsync(10_000);
  await stopped;
  expect(log).toEqual([...told, "stop engine"]);
});

it("starts and stops also while the service is being renewed", async () => {
  const seat = { video_room_id: 1, server: { wsUrl: "ws://gateway" } } as PublisherSeat;
  const lockSeat = vi.fn(async () => seat).mockRejectedValueOnce(refusal(502));
  const releaseSeat = vi.fn(async () => {}).mockRejectedValueOnce(refusal(503));
  const { toggleStreaming, log } = stage({ lockSeat, releaseSeat });
  void toggleStreaming();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(log).toEqual(["publish 1"]);
  void toggleStreaming();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(releaseSeat).toHaveBeenCalledTimes(2);
});

it("stops the engine without waiting for a service that doesn't respond", async () => {
  const { toggleStreaming, log } = stage({ releaseSeat: () => new Promise(() => {}) });
  await toggleStreaming();
  void toggleStreaming();
  await vi.advanceTimersByTimeAsync(2_500);
  expect(log.at(-1)).toBe("stop engine");
  expect(isWaiting()).toBe(false);
});

it("leaves a film where the room stood when its gateway is lost, and doesn't play it on for the presenter alone", async () => {
  const { selectSource, startStreaming, stopStreaming, held, report, engineSource } = stage();
  await selectSource({ type: "file", filePath: "/film.mp4" });
  await startStreaming();
  Object.assign(engineSource().playback ?? {}, { isPlaying: true, currentTime: 12 });
  await report("disconnected");
  held.lose();
  await stopStreaming("connection-lost");
  expect(engineSource().playback).toMatchObject({ currentTime: 12, isPlaying: false });
});

it.each<[why: string, Parameters<typeof stage>[0], told: string[]]>([
  [
    "the engine's reason",
    { publish: async () => ({ success: false, error: "No encoder" }) },
    [startFailed("No encoder")],
  ],
  [
    "that the gateway doesn't know the room",
    { publish: async () => ({ success: false, error: "No such room (7) (code: 426)" }) },
    [startFailed("No such room (7) (code: 426)")],
  ],
  [
    "that the gateway doesn't respond",
    { publish: async () => ({ success: false, error: JOIN_TIMEOUT_TEXT }) },
    [startFailed(JOIN_TIMEOUT_TEXT)],
  ],
  [
    "a lost answer",
    { publish: () => Promise.reject(new Error("gone")) },
    [startFailed("Failed to start streaming")],
  ],
  [
    "a failed look-up of the route",
    { findRoute: () => Promise.reject(new Error("dns")) },
    [startFailed("Failed to start streaming")],
  ],
])(
  "a start that fails after the lock leaves no seat and no publish, and tells %s",
  async (_why, change, told) => {
    const { toggleStreaming, log } = stage(change);
    await toggleStreaming();
    // By then it is known whether another device has taken the seat.
    await vi.advanceTimersByTimeAsync(10_000);
    expect(log).toEqual(expect.arrayContaining(["release 1", "stop engine", ...told]));
    expect(log.filter((line) => line.startsWith("error"))).toEqual(told);
    expect([room(), isWaiting()]).toEqual([null, false]);
  },
);

it.each<[refusal: string, error: unknown, told: string[]]>([
  ["by a rule", refusal(403, { code: "drm_required" }), ["warning: DRM required"]],
  ["to somebody whose session has ended", refusal(401), ["asks to sign in"]],
  ["by nobody, without a network", new ApiError("Network Error"), [startFailed(NO_CONNECTION_TEXT)]],
  ["by a fault", refusal(500), [startFailed("Failed to start streaming")]],
  ["by the presenter, who keeps the other stream", new CrossWorkspaceSupersedeCancelledError(), []],
])("reports a seat refused %s once", async (_refusal, error, told) => {
  const { toggleStreaming, log } = stage({ lockSeat: () => Promise.reject(error) });
  const toggled = toggleStreaming();
  // The last retry comes by then.
  await vi.advanceTimersByTimeAsync(6_000);
  await toggled;
  expect(log).toEqual(told);
  expect(isWaiting()).toBe(false);
});

it("a stop ends a start that still waits for its seat, and the next start gets its own", async () => {
  let answerLock = () => {};
  let rooms = 0;
  const { startStreaming, stopStreaming, log } = stage({
    async lockSeat() {
      rooms += 1;
      const video_room_id = rooms;
      if (rooms === 1)
        await new Promise<void>((resolve) => {
          answerLock = resolve;
        });
      return { video_room_id, server: { wsUrl: "ws://gateway" }, meetingWithRoles: [] } as PublisherSeat;
    },
  });
  const first = startStreaming();
  await vi.advanceTimersByTimeAsync(0);
  await Promise.all([stopStreaming(), first]);
  const second = startStreaming();
  answerLock();
  await second;
  expect(log).toEqual(["stop engine", "release 1", "publish 2"]);
  expect(room()).toBe("2");
});

it("starts a buffered file as its preview stands, and stops it, without the engine", async () => {
  const { selectSource, toggleStreaming, log, locks } = stage();
  await selectSource(BUFFERED);
  streamingStoreActions.setPlaybackState({ currentTime: 12.5, isLooping: true });
  await toggleStreaming();
  expect(locks[0]).toMatchObject({
    streamType: "dam",
    damOptions: { assetId: "a", playbackState: { videoTime: 12.5 } },
  });
  expect([room(), isWaiting()]).toEqual(["1", false]);
  await toggleStreaming();
  expect(log).toEqual(["lock 1", "ready", "loop 1", "release 1"]);
  expect(sharedStore.get(desktopBusyReasonAtom)).toBeNull();
});

it("reports when the stop of a buffered file does not reach the service", async () => {
  const { selectSource, toggleStreaming, log } = stage({ releaseSeat: () => Promise.reject(refusal(500)) });
  await selectSource(BUFFERED);
  await toggleStreaming();
  await toggleStreaming();
  expect([room(), log.at(-1)]).toEqual([null, expect.stringContaining("The stop did not reach the meeting")]);
});

it("is superseded by the capture window of a meeting client, whose share goes on until a stop", async () => {
  const { toggleStreaming, end, stopStreaming, addPipeline, log } = stage();
  await toggleStreaming();
  const stop = vi.fn(async () => {});
  const stateAtom = atom<PipelineState>("live");
  addPipeline({ name: "detached", stateAtom, stop, release() {}, select: vi.fn(), start: vi.fn() });
  await end({ how: "superseded" });
  expect([log.includes("stop engine"), stop.mock.calls.length]).toEqual([true, 0]);
  await stopStreaming();
  expect(stop).toHaveBeenCalledOnce();
  sharedStore.set(stateAtom, "idle");
});

it("two starts at the same time become one", async () => {
  const { startStreaming, log } = stage();
  await Promise.all([startStreaming(), startStreaming()]);
  expect(log).toEqual(["lock 1", "publish 1"]);
});

it.each<[rule: string, drmEnforced: boolean, told: string]>([
  ["switched on", false, "DRM isn't available for this source"],
  ["required", true, "DRM required"],
])("nothing is presented without the protection that is %s", async (_rule, drmEnforced, told) => {
  applySecurityDefaults({ ...UNPROTECTED, drmEnforced, drmDefaultOn: true }, true);
  const { toggleStreaming, log } = stage();
  await toggleStreaming();
  expect(log).toEqual([`warning: ${told}`]);
  applySecurityDefaults(UNPROTECTED, true);
});

it("a start waits for the workspace's protection, unless it is stopped", async () => {
  const { startStreaming, stopStreaming, locks } = stage();
  applySecurityDefaults(UNPROTECTED, false);
  const stopped = startStreaming();
  await stopStreaming();
  await stopped;
  const started = startStreaming();
  await vi.advanceTimersByTimeAsync(0);
  expect(locks).toEqual([]);
  applySecurityDefaults({ ...UNPROTECTED, forensicDefaultOn: true }, true);
  await started;
  expect(locks).toMatchObject([{ forensicWatermarkEnabled: true }]);
  applySecurityDefaults(UNPROTECTED, true);
});

it("refuses a channel without DRM once DRM is on", async () => {
  const { selectSource, toggleStreaming, log } = stage();
  await selectSource({ type: "dam", damFile: { assetId: "mp-1", name: "a.mp4", damType: "mediapackage" } });
  // As in a workspace whose settings arrive after the choice.
  applySecurityDefaults({ ...UNPROTECTED, drmDefaultOn: true }, true);
  await toggleStreaming();
  expect(log).toEqual(["warning: DRM isn't available for this file"]);
  expect(protectionBlock("file-mediapackage", "mp-drm-1")).toBeNull();
  applySecurityDefaults(UNPROTECTED, true);
});

it.each<[answer: string, source: SelectionRequest, seat: Partial<PublisherSeat>, done: string[]]>([
  ["refuses the watermark", WINDOW, { forensic_watermark_enabled: false }, ["release 1", "stop engine"]],
  ["says nothing of the watermark", WINDOW, {}, ["publish 1"]],
  ["refuses DRM", BUFFERED, { drm_effective: false }, ["release 1"]],
  ["says nothing of DRM", BUFFERED, {}, ["ready"]],
])("a protection was asked for and the service %s", async (_answer, source, answer, done) => {
  const isDrm = source.type === "dam";
  applySecurityDefaults({ ...UNPROTECTED, drmDefaultOn: isDrm, forensicDefaultOn: !isDrm }, true);
  const { selectSource, toggleStreaming, log } = stage({
    lockSeat: async () =>
      ({ video_room_id: 1, server: { wsUrl: "ws://g" }, meetingWithRoles: [], ...answer }) as PublisherSeat,
  });
  await selectSource(source);
  await toggleStreaming();
  expect(log.filter((line) => !line.startsWith("warning"))).toEqual(done);
  expect(log.some((line) => line.startsWith("warning"))).toBe(Object.keys(answer).length > 0);
  applySecurityDefaults(UNPROTECTED, true);
});

it("replaces what is live, unless a stop came in between", async () => {
  const { toggleStreaming, replacePresentation, stopStreaming, log } = stage();
  await toggleStreaming();
  await replacePresentation({ pipeline: "engine" });
  expect(log.slice(2)).toEqual(["lock 2", "stop engine", "publish 2"]);
  const replaced = replacePresentation({ pipeline: "engine" });
  await Promise.all([stopStreaming(), replaced]);
  expect([log.at(-1), isWaiting()]).toEqual(["stop engine", false]);
});

it("the button stops a switch also while the former presentation has ended and the next one isn't live", async () => {
  let goOn = () => {};
  const { toggleStreaming, replacePresentation, log, report } = stage({
    async stopPublish() {
      await report("disconnected");
      await new Promise<void>((resolve) => (goOn = resolve));
      return { success: true };
    },
  });
  await toggleStreaming();
  void replacePresentation({ pipeline: "engine" });
  await vi.advanceTimersByTimeAsync(0);
  expect(sharedStore.get(presentationAtom)).toMatchObject({ phase: "switching", pipeline: null });
  void toggleStreaming();
  for (const _stop of ["of the switch", "of the button"]) {
    goOn();
    await vi.advanceTimersByTimeAsync(0);
  }
  expect([log.includes("publish 2"), log.includes("release 2"), room()]).toEqual([false, true, null]);
});

it.each<[report: string, isStop: boolean, report: ConnectionStatus | null, isWaiting: boolean]>([
  ["a start ends when the engine publishes", false, "publishing", false],
  ["a start ends when the engine has failed", false, "error", false],
  ["a start goes on while the engine connects", false, "connecting", true],
  ["a stop ends when the engine has disconnected", true, "disconnected", false],
  ["a stop goes on while the engine still publishes", true, "publishing", true],
  ["an engine that reports nothing is awaited for some seconds", false, null, false],
])("the button's pending state: %s", async (_rule, isStop, status, expected) => {
  const { toggleStreaming, report } = stage({ isEngineSlow: true });
  await toggleStreaming();
  if (isStop) await report("publishing").then(() => toggleStreaming());
  expect(isWaiting()).toBe(true);
  if (status) await report(status);
  await vi.advanceTimersByTimeAsync(status ? 0 : 7_000);
  expect(isWaiting()).toBe(expected);
});
