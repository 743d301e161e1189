// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { act, createElement } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { meetingApi } from "../../../api/meetingApi";
import { testRefusal } from "../../../api/testRefusal";
import { msUntilRefetch, useForensicWatermarkQuery } from "./useForensicWatermarkQuery";

test.each([
  ["when its time is over", "2026-01-01T00:00:07Z", 7000],
  ["after a while when the computer's clock is ahead", "2025-12-31T23:00:00Z", 30_000],
  ["within the time that timers know", "2027-01-01T00:00:00Z", 86_400_000],
  ["also without a time", undefined, 86_400_000],
])("the next mark is asked for %s", (_when, expiresAt, delayMs) =>
  expect(msUntilRefetch(expiresAt, Date.parse("2026-01-01T00:00:00Z"))).toBe(delayMs),
);

let seen: ReturnType<typeof useForensicWatermarkQuery>;

function Stage() {
  seen = useForensicWatermarkQuery("m", true);
  return null;
}

test("an outage takes the mark from nobody who has one, and a refusal does", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.stubGlobal("createImageBitmap", async () => "image");
  const request = vi.spyOn(meetingApi, "getForensicWatermarks");
  const client = new QueryClient({ defaultOptions: { queries: { retryDelay: 0 } } });
  const root = createRoot(document.createElement("div"));
  onTestFinished(() => act(() => root.unmount()));
  await act(async () => {
    request.mockResolvedValue({ watermarks: [{ content: "" }] });
    root.render(createElement(QueryClientProvider, { client }, createElement(Stage)));
  });
  for (const [status, expected] of [
    [503, { hasFailed: false, watermark: { bitmapContent: "image" } }],
    // From a new node that doesn't know the session yet.
    [401, { hasFailed: false, watermark: { bitmapContent: "image" } }],
    [403, { hasFailed: true, watermark: null }],
  ] as const) {
    request.mockRejectedValue(testRefusal(status));
    await act(async () => {
      await client.refetchQueries();
      await new Promise((resolve) => setTimeout(resolve));
    });
    expect(seen).toMatchObject(expected);
  }
});
