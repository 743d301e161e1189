// @vitest-environment jsdom
import { afterEach, expect, it, onTestFinished, vi } from "vitest";
import { mediaPackageApi } from "../../api/mediaPackageApi";
import { connectWebSocket, disconnectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { NO_PROGRESS } from "../../stores/mediaPackageProgress";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { type MediaPackageItem, mediaPackageQueueAtom } from "../../stores/uploadQueueState";
import { followUnservedChannels, isSelectedChannelReadyAtom, unservedChannelsAtom } from "./servedChannels";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));
afterEach(() => void vi.useRealTimers());

const pushed = { ...NO_PROGRESS, pushed: { done: 5, total: 9 } };
const item = { id: "1", name: "a.mp4", status: "ingesting", masterPushed: true, progress: pushed } as const;

it.each<[string, string, MediaPackageItem[]]>([
  ["a protected channel that this page fills", "mp-drm-1", [{ ...item, channelId: "mp-drm-1" }]],
  ["a channel that was filled elsewhere", "mp-2", []],
])("asks once at a time for %s, until it is served", async (_which, assetId, items) => {
  vi.useFakeTimers();
  const probe = vi.spyOn(mediaPackageApi, "probePlayback").mockClear();
  probe.mockResolvedValueOnce({ ready: false }).mockResolvedValue({ ready: true, duration: 6 });
  sharedStore.set(mediaPackageQueueAtom, items);
  const damFile = { assetId, name: "a.mp4", damType: "mediapackage" } as const;
  sharedStore.set(selectedSourceAtom, { type: "dam", damFile });
  const end = followUnservedChannels();
  await vi.advanceTimersByTimeAsync(2999);
  expect([probe.mock.calls.length, sharedStore.get(unservedChannelsAtom)]).toEqual([1, [assetId]]);
  expect(sharedStore.get(isSelectedChannelReadyAtom)).toBe(false);
  await vi.advanceTimersByTimeAsync(9000);
  expect([probe.mock.calls.length, sharedStore.get(unservedChannelsAtom)]).toEqual([2, []]);
  expect(sharedStore.get(isSelectedChannelReadyAtom)).toBe(true);
  end();
});

it("asks again after an outage in which the service couldn't tell", async () => {
  vi.useFakeTimers();
  connectWebSocket("iris");
  onTestFinished(disconnectWebSocket);
  const probe = vi.spyOn(mediaPackageApi, "probePlayback").mockRejectedValue(new Error("offline"));
  sharedStore.set(mediaPackageQueueAtom, []);
  const damFile = { assetId: "mp-3", name: "a.mp4", damType: "mediapackage" } as const;
  sharedStore.set(selectedSourceAtom, { type: "dam", damFile });
  onTestFinished(followUnservedChannels());
  await vi.advanceTimersByTimeAsync(9_000);
  expect(sharedStore.get(isSelectedChannelReadyAtom)).toBe(true);
  probe.mockResolvedValue({ ready: false });
  testSocket().open("1");
  expect(sharedStore.get(isSelectedChannelReadyAtom)).toBe(false);
});
