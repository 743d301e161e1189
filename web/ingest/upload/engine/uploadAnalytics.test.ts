// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { mixpanelService } from "../../../analytics/service";
import * as analytics from "./uploadAnalytics";

let tracked: Record<string, unknown>[];

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("fetch", async () => new Response());
  tracked = [];
  vi.spyOn(mixpanelService, "track").mockImplementation(
    (event, props) => void tracked.push({ event, ...props }),
  );
  analytics.beginUploadAnalytics("a", { name: "Secret cut.MOV", size: 5 }, { resume: false, drm: true });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it.each(["analysis", "first-segments", "upload"].map((stage, steps) => ({ stage, steps })))(
  "reports a failure in the stage $stage once, without the file's name",
  ({ stage, steps }) => {
    if (steps > 0) analytics.trackUploadStart("a", {}, "remux");
    if (steps > 1) analytics.trackUploadPlayable("a");
    analytics.trackUploadFailure("a", new TypeError("can't read Secret cut.MOV\nat x"), "Secret cut.MOV");
    analytics.trackUploadReady("a", { segments: 1, durationSec: 1 });
    expect(tracked.slice(steps)).toMatchObject([
      { event: "fileUploadFailure", stage, reason: "TypeError: can't read <file>", fileExtension: "mov" },
    ]);
  },
);

it("reports each stall once its outcome is known", () => {
  const stall = {
    stalledMs: 1,
    step: "encoding segment 3",
    segmentIndex: 3,
    segmentsUploaded: 3,
    segmentCount: 9,
  };
  analytics.noteUploadStall("a", stall);
  analytics.noteUploadStall("a", stall);
  vi.advanceTimersByTime(60_000);
  analytics.noteUploadedBytes("a", 10);
  analytics.trackUploadReady("a", { segments: 9, durationSec: 120 });
  expect(tracked).toMatchObject([
    { outcome: "restarted", retryCount: 0, step: "encoding", drm: true },
    { outcome: "recovered", retryCount: 1, outcomeAfterMs: 60_000 },
    { event: "fileUploadReady", speedX: 2 },
  ]);
});
