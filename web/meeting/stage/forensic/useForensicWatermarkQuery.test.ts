// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { act, createElement, StrictMode, useEffect } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { meetingApi } from "../../../api/meetingApi";
import { testRefusal } from "../../../api/testRefusal";
import { sharedStore } from "../../../stores/sharedStore";
import {
  forensicWatermarkStateAtom,
  msUntilRefetch,
  RETRY_MS,
  useForensicWatermarkState,
} from "./forensicWatermarkState";
import { useForensicWatermarkQuery } from "./useForensicWatermarkQuery";

test.each([
  ["when its time is over", "2026-01-01T00:00:07Z", 7000],
  ["after a while when the computer's clock is ahead", "2025-12-31T23:00:00Z", 30_000],
  ["within the time that timers know", "2027-01-01T00:00:00Z", 86_400_000],
  ["also without a time", undefined, 86_400_000],
])("the next mark is asked for %s", (_when, expiresAt, delayMs) =>
  expect(msUntilRefetch(expiresAt, Date.parse("2026-01-01T00:00:00Z"))).toBe(delayMs),
);

function Stage() {
  useForensicWatermarkQuery("m", true);
  useEffect(useForensicWatermarkState().handleWatermarkOnStreamStart, []);
  return null;
}

async function openStage() {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.stubGlobal("createImageBitmap", async () => "image");
  const client = new QueryClient({ defaultOptions: { queries: { retryDelay: 0 } } });
  const root = createRoot(document.createElement("div"));
  onTestFinished(() => act(() => root.unmount()));
  const stage = createElement(QueryClientProvider, { client }, createElement(Stage));
  await act(async () => root.render(createElement(StrictMode, null, stage)));
  return client;
}

test("an outage takes the mark from nobody who has one, and a refusal does", async () => {
  const request = vi.spyOn(meetingApi, "getForensicWatermarks");
  request.mockResolvedValue({ watermarks: [{ content: "" }] });
  const client = await openStage();
  for (const [status, expected] of [
    [503, { isError: false, streamWatermark: { bitmapContent: "image" } }],
    // From a new node that doesn't know the session yet.
    [401, { isError: false, streamWatermark: { bitmapContent: "image" } }],
    [403, { isError: true, streamWatermark: null }],
  ] as const) {
    request.mockRejectedValue(testRefusal(status));
    await act(async () => {
      useForensicWatermarkState().setShouldRefetch(true);
    });
    await act(async () => {
      await client.refetchQueries();
      await new Promise((resolve) => setTimeout(resolve));
    });
    expect(sharedStore.get(forensicWatermarkStateAtom)).toMatchObject(expected);
  }
});

test("the next mark is there soon after the former one's time is over", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const request = vi.spyOn(meetingApi, "getForensicWatermarks").mockImplementation(async () => {
    const expiresAt = new Date(Date.now() + 60_000).toISOString();
    return { watermarks: [{ content: "", expiresAt }] };
  });
  await openStage();
  for (const minutes of [1, 2, 3]) {
    await act(() => vi.advanceTimersByTimeAsync(59_000));
    expect(request).toHaveBeenCalledTimes(minutes);
    await act(() => vi.advanceTimersByTimeAsync(1000));
  }
});

test("a stage without its mark gets one as soon as the service has it", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const request = vi.spyOn(meetingApi, "getForensicWatermarks").mockRejectedValue(testRefusal(403));
  await openStage();
  await act(() => vi.advanceTimersByTimeAsync(RETRY_MS * 2));
  expect(sharedStore.get(forensicWatermarkStateAtom)).toMatchObject({ isError: true, streamWatermark: null });
  request.mockResolvedValue({ watermarks: [{ content: "" }] });
  await act(() => vi.advanceTimersByTimeAsync(RETRY_MS));
  expect(sharedStore.get(forensicWatermarkStateAtom)).toMatchObject({
    isError: false,
    streamWatermark: { bitmapContent: "image" },
  });
});
