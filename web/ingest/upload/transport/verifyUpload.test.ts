// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { damApi } from "../../../api/damApi";
import { testRefusal } from "../../../api/testRefusal";
import type { ResumeState } from "../../../stores/uploadQueueState";
import { confirmSegments, planUpload, verifyUploadOnServer } from "./verifyUpload";

const { signal } = new AbortController();
const planOf = (count: number) => ({
  assetId: "a",
  fileName: "a.mp4",
  fileSize: 1,
  sourceDuration: count * 2,
  pdtAnchorEpochMs: 1,
  chunks: Array.from({ length: count }, (_, index) => ({ startTime: index * 2, duration: 2 })),
});
const locked = (...segmentDurations: number[]) =>
  testRefusal(409, { code: "plan_locked", plan: { segmentDurations } });
async function outcomeOf(work: Promise<unknown>) {
  const outcome = work.then(
    () => "accepted",
    (error: Error) => error.message,
  );
  await vi.runAllTimersAsync();
  return outcome;
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it.each<[string, Error[], string, number[][]]>([
  [
    "adopts a kept plan that is near",
    [locked(2.2, 1.8)],
    "accepted",
    [
      [2, 2],
      [2.2, 1.8],
    ],
  ],
  ["gives up on one that is not", [locked(2.3, 2)], "(plan_locked)", [[2, 2]]],
  [
    "adopts only once",
    [locked(2.2, 2), locked(2.1, 2)],
    "(plan_locked)",
    [
      [2, 2],
      [2.2, 2],
    ],
  ],
  [
    "retries a 503",
    [testRefusal(503)],
    "accepted",
    [
      [2, 2],
      [2, 2],
    ],
  ],
  ["never retries not_verified", [testRefusal(503, { code: "not_verified" })], "503", [[2, 2]]],
])("planning %s", async (_rule, refusals, outcome, sent) => {
  const plan = vi.spyOn(damApi, "planHLSUpload").mockResolvedValue({});
  for (const refusal of refusals) plan.mockRejectedValueOnce(refusal);
  expect(await outcomeOf(planUpload(planOf(2), signal))).toContain(outcome);
  expect(plan.mock.calls.map(([{ segmentDurations }]) => segmentDurations)).toEqual(sent);
});

it.each<[string[], string, number]>([
  [["storage_unavailable"], "storage unavailable", 3],
  [["storage_unavailable", "init_missing"], "Segment 1 not verified by the server: init_missing", 1],
])("a confirmation rejected with %j fails with %j", async (reasons, message, requests) => {
  const rejected = reasons.map((reason, index) => ({ index, reason }));
  const confirm = vi.spyOn(damApi, "confirmHLSSegments").mockResolvedValue({ rejected });
  expect(await outcomeOf(confirmSegments({ assetId: "a", segments: [] }, signal))).toBe(message);
  expect(confirm).toHaveBeenCalledTimes(requests);
});

it.each<[number, number, number | undefined]>([
  [24, 30, 20],
  [15, 30, 15],
  [24, 31, undefined],
])("resumes a record with anchor %i and %i segments at %s", async (anchor, totalChunks, resumedAnchor) => {
  vi.spyOn(damApi, "planHLSUpload").mockResolvedValue({ confirmed: "0-9,20-29" });
  const record = { anchor, totalChunks, segments: [14, 15] } as ResumeState;
  const { confirmed, resume } = await verifyUploadOnServer(planOf(30), record, signal);
  expect([confirmed.length, resume?.anchor]).toEqual([20, resumedAnchor]);
  if (resume) expect(resume.segments).toEqual(confirmed);
});
