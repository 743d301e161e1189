// @vitest-environment jsdom
import { afterEach, expect, it, vi } from "vitest";
import { mediaPackageApi } from "../../api/mediaPackageApi";
import { NO_PROGRESS } from "../../stores/mediaPackageProgress";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { type MediaPackageItem, mediaPackageQueueAtom } from "../../stores/uploadQueueState";
import { followUnservedChannels, isSelectedChannelReadyAtom, unservedChannelsAtom } from "./servedChannels";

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
