// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, it, vi } from "vitest";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import type { PublisherSeat } from "../../api/meetingApi";
import { meetingApi } from "../../api/meetingApi";
import { connectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { streamingStatusAtom } from "../../stores/activityState";
import { userCell } from "../../stores/identityState";
import { isPresentingAtom } from "../../stores/presentation";
import { queryClient } from "../../stores/queryClient";
import { sharedStore } from "../../stores/sharedStore";
import { ownSeat } from "../../streaming/seat/ownSeat";
import { resumeSource } from "../../streaming/sources";
import { connectedPlatformsAtom } from "../../streaming/store/openMeetings";
import { StreamFooter } from "./StreamFooter";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

const { stopJanusPublishing } = vi.hoisted(() => {
  const stopJanusPublishing = vi.fn();
  window.desktopAPI = { streaming: { stopJanusPublishing } } as unknown as DesktopApi;
  return { stopJanusPublishing };
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it("stops a presentation while the network is gone, and frees its seat once that is back", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.spyOn(meetingApi, "lockPublisherSeat").mockResolvedValue({
    video_room_id: 1,
  } as unknown as PublisherSeat);
  stopJanusPublishing.mockImplementation(async () => {
    sharedStore.set(streamingStatusAtom, { publishers: { janus: "disconnected" } });
    return { success: true };
  });
  sharedStore.set(userCell, { id: "me", email: "" });
  connectWebSocket("me");
  testSocket().open("c1");
  const { signal } = new AbortController();
  await ownSeat.take({} as never, { pipeline: "engine", source: { streamType: "webrtc" } }, signal);
  const record = ownSeat.record();
  if (record) resumeSource(record.roomId, { type: "window", windowId: 7 });
  sharedStore.set(streamingStatusAtom, { publishers: { janus: "publishing" } });
  const host = document.createElement("div");
  const root = createRoot(host);
  await act(async () =>
    root.render(
      <QueryClientProvider client={queryClient}>
        <StreamFooter />
      </QueryClientProvider>,
    ),
  );

  const fetch = vi.fn().mockRejectedValue(new TypeError("Failed to fetch"));
  vi.stubGlobal("fetch", fetch);
  await act(async () => void window.dispatchEvent(new Event("offline")));
  testSocket().lose();
  const button = host.querySelector("button");
  expect([button?.textContent, button?.disabled]).toEqual(["Stop presenting", false]);
  await act(async () => button?.click());
  await act(() => vi.advanceTimersByTimeAsync(2_000));
  expect(stopJanusPublishing).toHaveBeenCalledTimes(1);
  await act(() => vi.advanceTimersByTimeAsync(8_000));
  expect([button?.textContent, button?.disabled]).toEqual(["Connecting...", true]);

  fetch.mockReset().mockResolvedValue(new Response("{}"));
  await act(async () => void window.dispatchEvent(new Event("online")));
  await act(async () => testSocket().open("c2"));
  const releases = fetch.mock.calls.filter(([url]) => String(url).endsWith("/release-publisher-seat"));
  expect(releases.map(([, { body }]) => JSON.parse(body))).toEqual([{ socketId: "c1", expectedRoomId: "1" }]);
  expect(sharedStore.get(isPresentingAtom)).toBe(false);
  act(() => root.unmount());
});

it("names the meetings that will see a presentation, but for the only call of a meeting client", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.createElement("div");
  const root = createRoot(host);
  act(() =>
    root.render(
      <QueryClientProvider client={queryClient}>
        <StreamFooter />
      </QueryClientProvider>,
    ),
  );
  act(() => sharedStore.set(connectedPlatformsAtom, { review: "zoom" }));
  expect(host.textContent).not.toContain("will see it");
  act(() => sharedStore.set(connectedPlatformsAtom, { morning: "web" }));
  expect(host.textContent).toContain("Web “morning” will see it");
  act(() => sharedStore.set(connectedPlatformsAtom, { review: "zoom", morning: "web" }));
  expect(host.textContent).toContain("2 meetings will see it: Zoom “review”, Web “morning”");
  act(() => root.unmount());
});
