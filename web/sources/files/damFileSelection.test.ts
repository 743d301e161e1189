// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { mixpanelService } from "../../analytics/service";
import { damApi } from "../../api/damApi";
import { connectWebSocket } from "../../realtime/socket";
import { workAtom } from "../../stores/activityState";
import type { SelectedSource } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { setPublisherRoomId, setSelectedSource } from "../../streaming/store/presentationSetters";
import { streaming } from "../../streaming/streaming";
import { dialogRegistryAtom } from "../../ui/dialogs";
import { selectDamFile } from "./damFileSelection";
import { switchLiveSource } from "./switchLiveSource";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));
vi.mock("./switchLiveSource", () => ({ switchLiveSource: vi.fn(async () => {}) }));

it.each<[window: string, settle: () => void, switches: number, selections: number]>([
  ["takes the room's place", () => setPublisherRoomId(null), 0, 1],
  ["is refused", () => sharedStore.set(workAtom, []), 1, 0],
])(
  "a file that is picked after a window goes on air after it: the window %s",
  async (_window, settle, switches, selections) => {
    const select = vi.spyOn(streaming, "selectSource").mockClear().mockResolvedValue({ success: true });
    vi.mocked(switchLiveSource).mockClear();
    connectWebSocket("iris");
    setPublisherRoomId("1", { type: "dam", damFile: { assetId: "a", name: "a.mp4", damType: "local" } });
    sharedStore.set(workAtom, [{ id: Symbol("window"), phase: "switching" }]);
    const picked = selectDamFile("local", { id: "b", name: "b.mp4" });
    await Promise.resolve();
    expect(switchLiveSource).not.toHaveBeenCalled();
    settle();
    await picked;
    expect(switchLiveSource).toHaveBeenCalledTimes(switches);
    expect(select).toHaveBeenCalledTimes(selections);
  },
);

it("a press selects a file that was prepared again, and leaves one on air alone", async () => {
  const select = vi.spyOn(streaming, "selectSource").mockClear().mockResolvedValue({ success: true });
  const damFile = { assetId: "a", name: "a.mp4", damType: "box", drmProtected: false } as const;
  const picks = [false, true].map((drmProtected) => ({ id: "a", name: "a.mp4", drmProtected }));
  for (const [roomId, selections] of [
    ["1", 0],
    [null, 1],
  ] as const) {
    setPublisherRoomId(roomId, { type: "dam", damFile });
    setSelectedSource({ type: "dam", damFile });
    for (const file of picks) await selectDamFile("box", file);
    expect(select).toHaveBeenCalledTimes(selections);
  }
});

it("of two files that are picked in place of a window, the second one stays on air", async () => {
  vi.mocked(switchLiveSource).mockClear();
  const [first, second] = ["a", "b"].map(
    (assetId): SelectedSource => ({ type: "dam", damFile: { assetId, name: assetId, damType: "local" } }),
  );
  connectWebSocket("iris");
  setPublisherRoomId("1", { type: "window", windowId: 7 });
  vi.spyOn(damApi, "presentCheck").mockResolvedValue({ allowed: true });
  vi.spyOn(streaming, "selectSource").mockImplementation(async () => {
    setPublisherRoomId("2", first);
    setSelectedSource(second ?? null);
    return { success: true };
  });
  const track = vi.spyOn(mixpanelService, "track");
  await selectDamFile("local", { id: "b", name: "b" });
  expect(switchLiveSource).toHaveBeenCalledOnce();
  expect(track.mock.calls, "it takes the window's place by a start").toEqual([
    ["meetingRoomStartPresenting"],
  ]);
});

it.each<[choice: string, pick: () => unknown]>([
  ["window", () => streaming.selectSource({ type: "window", windowId: 8 })],
  ["capture of the meeting's page", () => streaming.releaseOthers("browser")],
])(
  "a file whose check takes long doesn't take the place of a %s that is picked after it",
  async (_, pick) => {
    setPublisherRoomId("1", { type: "window", windowId: 7 });
    let answer = (_result: { allowed: boolean }) => {};
    vi.spyOn(damApi, "presentCheck").mockReturnValue(new Promise((resolve) => (answer = resolve)));
    const picked = selectDamFile("local", { id: "a", name: "a" });
    await pick();
    vi.spyOn(streaming, "selectSource").mockResolvedValue({ success: true });
    answer({ allowed: true });
    expect(await picked).toBe(false);
  },
);

it("a file that was picked before doesn't take the place of the last one when its check takes longer", async () => {
  setPublisherRoomId("1", { type: "window", windowId: 7 });
  const select = vi.spyOn(streaming, "selectSource").mockClear().mockResolvedValue({ success: true });
  let answerFirst = (_result: { allowed: boolean }) => {};
  vi.spyOn(damApi, "presentCheck")
    .mockReturnValueOnce(new Promise((resolve) => (answerFirst = resolve)))
    .mockResolvedValue({ allowed: true });
  const first = selectDamFile("local", { id: "a", name: "a" });
  await selectDamFile("local", { id: "b", name: "b" });
  answerFirst({ allowed: true });
  expect(await first).toBe(false);
  expect(select.mock.calls.map(([{ damFile }]) => damFile?.assetId)).toEqual(["b"]);
});

it("asks before a room without DRM goes on with a film that was uploaded with it", async () => {
  vi.mocked(switchLiveSource).mockClear();
  setPublisherRoomId("1", { type: "dam", damFile: { assetId: "a", name: "a.mp4", damType: "local" } });
  const pick = async (answer: "onCancel" | "onConfirm") => {
    const picked = selectDamFile("local", { id: "b", name: "b.mp4", drmProtected: true });
    const question = await vi.waitFor(
      () => sharedStore.get(dialogRegistryAtom).confirm ?? Promise.reject(new Error("not asked")),
    );
    void question[answer]?.();
    return picked;
  };
  expect(await pick("onCancel")).toBe(false);
  expect(switchLiveSource).not.toHaveBeenCalled();
  expect(await pick("onConfirm")).toBe(true);
  expect(switchLiveSource).toHaveBeenCalledOnce();
  // A channel keeps its DRM.
  await selectDamFile("mediapackage", { id: "mp-drm-1", name: "c.mp4" });
  expect(switchLiveSource).toHaveBeenCalledTimes(2);
});
