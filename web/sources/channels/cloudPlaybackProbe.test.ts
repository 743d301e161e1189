// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type ChannelProbe, mediaPackageApi } from "../../api/mediaPackageApi";
import { type CloudProbeState, isReadyToPresent, probeCloudPlayback } from "./cloudPlaybackProbe";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const SERVED: ChannelProbe = { ready: true, duration: 6 };
const EMPTY: ChannelProbe = { ready: true, duration: 0 };
const OUT_OF_SPEC: ChannelProbe = { ...SERVED, outOfSpec: true };

test.each<[rule: string, answers: (ChannelProbe | null)[], state: CloudProbeState]>([
  ["ready once something is served", [EMPTY, OUT_OF_SPEC, SERVED], "ready"],
  ["unavailable after three failures in a row", [null, null, EMPTY, null, null, null], "unavailable"],
])("a channel is %s", async (_rule, answers, state) => {
  const probe = vi.spyOn(mediaPackageApi, "probePlayback");
  for (const answer of answers) {
    if (answer) probe.mockResolvedValueOnce(answer);
    else probe.mockRejectedValueOnce(new Error("offline"));
  }
  const settled = probeCloudPlayback("mp-1", new AbortController().signal);
  await vi.advanceTimersByTimeAsync(3000 * answers.length);
  expect(await settled).toBe(state);
  expect(probe).toHaveBeenCalledTimes(answers.length);
  probe.mockRestore();
});

const localItem = { status: "ingesting", masterPushed: true } as const;
const pushed = (segmentsIngested: number) => ({ localItem, segmentsIngested });
test.each<[rule: string, facts: Partial<Parameters<typeof isReadyToPresent>[0]>, isReady: boolean]>([
  ["a stored file", { isMediaPackage: false }, true],
  ["a finished channel", { localItem: { status: "ready" } }, true],
  ["a channel that waits for its turn", { ...pushed(9), localItem: { status: "queued" } }, false],
  ["four segments", pushed(4), false],
  ["five segments", pushed(5), true],
  [
    "five segments without a master",
    { ...pushed(5), localItem: { ...localItem, masterPushed: false } },
    false,
  ],
  ["five protected segments that are not served yet", { ...pushed(5), isDrm: true }, false],
  ["five protected segments that are served", { ...pushed(5), isDrm: true, cloudProbe: "ready" }, true],
  ["a channel from elsewhere", {}, false],
  ["a channel from elsewhere of which the service can't tell", { cloudProbe: "unavailable" }, true],
])("%s", (_rule, facts, isReady) => {
  const unknown = { isMediaPackage: true, segmentsIngested: 0, cloudProbe: "pending", isDrm: false } as const;
  expect(isReadyToPresent({ ...unknown, ...facts })).toBe(isReady);
});
