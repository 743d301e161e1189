// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import type { PublisherSeat } from "../../api/meetingApi";
import { meetingApi } from "../../api/meetingApi";
import { connectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { publisherRoomIdAtom } from "../../stores/activityState";
import { userCell } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { ownSeat } from "../../streaming/seat/ownSeat";
import { resumeSource } from "../../streaming/sources";
import { useResumePresentation } from "./useResumePresentation";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

const { stopJanusPublishing } = vi.hoisted(() => {
  const stopJanusPublishing = vi.fn(async () => ({ success: true }));
  window.desktopAPI = { streaming: { stopJanusPublishing } } as unknown as DesktopApi;
  const stored = { roomId: "1", sources: [{ streamType: "dam", assetId: "film" }], connections: ["c0"] };
  localStorage.setItem("publisher-seat", JSON.stringify(stored));
  return { stopJanusPublishing };
});

function Console() {
  useResumePresentation();
  return null;
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it("keeps what is started while the page still asks for the file of the presentation before the reload", async () => {
  const isGone = async () =>
    new Response("{}", { status: 404, headers: { "content-type": "application/json" } });
  vi.stubGlobal("fetch", vi.fn(isGone));
  vi.spyOn(meetingApi, "lockPublisherSeat").mockResolvedValue({
    video_room_id: 2,
  } as unknown as PublisherSeat);
  sharedStore.set(userCell, { id: "me", email: "" });
  connectWebSocket("me");
  await act(async () => createRoot(document.createElement("div")).render(<Console />));
  testSocket().open("c1");
  const damMetadata = { assetId: "film", damType: "mediapackage" };
  const streams = [{ roomId: "1", userId: "me", streamType: "dam", damMetadata }];
  testSocket().emit("streams-sync", { type: "full", streams });

  const { signal } = new AbortController();
  await ownSeat.take({} as never, { pipeline: "engine", source: { streamType: "webrtc" } }, signal);
  const record = ownSeat.record();
  if (record) resumeSource(record.roomId, { type: "window", windowId: 7 });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(fetch).toHaveBeenCalled();
  expect(sharedStore.get(publisherRoomIdAtom)).toBe("2");
  expect(stopJanusPublishing).not.toHaveBeenCalled();
});
