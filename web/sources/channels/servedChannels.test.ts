// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type ChannelProbe, mediaPackageApi } from "../../api/mediaPackageApi";
import { NO_PROGRESS } from "../../stores/mediaPackageProgress";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { type MediaPackageItem, mediaPackageQueueAtom } from "../../stores/uploadQueueState";
import type { DamType } from "../../stores/vocabulary";
import { followUnservedChannels, isSelectedChannelReadyAtom } from "./servedChannels";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const SERVED: ChannelProbe = { ready: true, duration: 6 };
const EMPTY: ChannelProbe = { ready: true, duration: 0 };
const OUT_OF_SPEC: ChannelProbe = { ...SERVED, outOfSpec: true };

const select = (assetId: string, damType: DamType = "mediapackage") =>
  sharedStore.set(selectedSourceAtom, { type: "dam", damFile: { assetId, name: "a.mp4", damType } });
const isReady = () => sharedStore.get(isSelectedChannelReadyAtom);

test.each<[rule: string, id: string, answers: (ChannelProbe | null)[]]>([
  ["is served", "mp-1", [EMPTY, OUT_OF_SPEC, SERVED]],
  ["can't be asked for three times in a row", "mp-2", [null, null, EMPTY, null, null, null]],
])("a channel from elsewhere can be presented once it %s", async (_rule, id, answers) => {
  const probe = vi.spyOn(mediaPackageApi, "probePlayback");
  for (const answer of answers) {
    if (answer) probe.mockResolvedValueOnce(answer);
    else probe.mockRejectedValueOnce(new Error("offline"));
  }
  select(id);
  const end = followUnservedChannels();
  await vi.advanceTimersByTimeAsync(3000 * (answers.length - 1) - 1);
  expect(isReady()).toBe(false);
  await vi.advanceTimersByTimeAsync(3000);
  expect(isReady()).toBe(true);
  expect(probe).toHaveBeenCalledTimes(answers.length);
  end();
  probe.mockRestore();
});

const pushed = (done: number) => ({
  ...({ status: "ingesting", masterPushed: true } as const),
  progress: { ...NO_PROGRESS, pushed: { done, total: 9 } },
});
test.each<[rule: string, channelId: string, item: Partial<MediaPackageItem>, isReady: boolean]>([
  ["a finished channel", "mp-3", { status: "ready" }, true],
  ["a channel that waits for its turn", "mp-3", { ...pushed(9), status: "queued" }, false],
  ["four segments", "mp-3", pushed(4), false],
  ["five segments", "mp-3", pushed(5), true],
  ["five segments without a master", "mp-3", { ...pushed(5), masterPushed: false }, false],
  ["five protected segments that are not served yet", "mp-drm-unserved", pushed(5), false],
  ["five protected segments that are served", "mp-drm-served", pushed(5), true],
])("%s", async (_rule, channelId, item, expected) => {
  const probe = vi
    .spyOn(mediaPackageApi, "probePlayback")
    .mockImplementation(async (id) => (id === "mp-drm-served" ? SERVED : EMPTY));
  sharedStore.set(mediaPackageQueueAtom, [
    { id: "1", name: "a.mp4", status: "ingesting", channelId, ...item },
  ]);
  select(channelId);
  const end = followUnservedChannels();
  await vi.advanceTimersByTimeAsync(0);
  expect(isReady()).toBe(expected);
  select("film", "local");
  expect(isReady(), "a stored file").toBe(true);
  end();
  probe.mockRestore();
});
