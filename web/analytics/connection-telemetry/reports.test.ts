import { expect, test } from "vitest";
import { shrinkTelemetryReport, type WebrtcTelemetryReport } from "./reports";

const report = (event: Record<string, unknown>): WebrtcTelemetryReport => ({
  kind: "publish_failed",
  reportId: "r",
  platform: "web",
  sentAt: 1,
  event,
});
const size = (value: unknown) => new TextEncoder().encode(JSON.stringify(value)).length;
const list = (length: number, bytes: number) => Array.from({ length }, () => "x".repeat(bytes));

test("a report that fits is sent as it is", () => {
  const small = report({ logTail: "x".repeat(10_000) });
  expect(shrinkTelemetryReport(small)).toBe(small);
});

test("the oldest log lines go first, and only as many as needed", () => {
  const lines = Array.from({ length: 200 }, (_, index) => `${index} "quoted" ${"x".repeat(85)}`);
  const large = report({ logTail: lines.join("\n"), pairs: list(12, 10) });
  const smaller = shrinkTelemetryReport(large);
  const kept = String(smaller.event.logTail).split("\n");
  expect(size(smaller)).toBeLessThanOrEqual(16_384);
  expect(size(smaller)).toBeGreaterThan(16_384 - 250);
  expect(kept).toEqual(lines.slice(-kept.length));
  expect(smaller.event.pairs).toHaveLength(12);
  expect(large.event.logTail).toContain("0 ");
});

test.each([
  ["the longest list is halved", { pairs: list(12, 100), localCandidates: list(6, 100) }, 1_500, [6, 6]],
  ["of two equal ones the pairs", { pairs: list(8, 100), localCandidates: list(8, 100) }, 1_500, [4, 8]],
  ["one entry of each stays", { pairs: list(8, 100), localCandidates: list(8, 100) }, 10, [1, 1]],
])("without a log %s", (_rule, event, limit, lengths) => {
  const { pairs, localCandidates } = shrinkTelemetryReport(report(event), limit).event as typeof event;
  expect([pairs.length, localCandidates.length]).toEqual(lengths);
});
