// @vitest-environment jsdom
import { expect, onTestFinished, test, vi } from "vitest";
import { authApi } from "../../api/authApi";
import { gaConfigApi } from "../../api/gaConfigApi";
import { iceServersApi } from "../../api/iceServersApi";
import type { StreamEntry } from "../../realtime/events/streams";
import { userCell } from "../../stores/identityState";
import { activeRoomIdAtom, isStageUnreachableAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { meetingRoomStreams } from "../streams/meetingRoomStreams";
import { openMeetingStreams } from "../streams/meetingStreams";
import { tellRoomEvent } from "../streams/roomEvents";
import { tellStage } from "../streams/streamsState";
import { JanusViewerClient } from "./janusViewerClient";
import { liveRoomAtom, openLiveView } from "./liveView";

const entry = (userId: string, roomId: string, streamType: StreamEntry["streamType"] = "webrtc") => ({
  roomId,
  userId,
  userName: userId,
  streamType,
});

/** A viewer who watches the second of two live presentations. */
async function watchSecond() {
  vi.stubGlobal(
    "RTCPeerConnection",
    class {
      close() {}
    },
  );
  vi.spyOn(console, "info").mockImplementation(() => {});
  vi.spyOn(authApi, "getJanusToken").mockResolvedValue({ token: "token" });
  vi.spyOn(iceServersApi, "getServers").mockRejectedValue(null);
  vi.spyOn(gaConfigApi, "getGaConfig").mockRejectedValue(null);
  vi.spyOn(JanusViewerClient.prototype, "connect").mockResolvedValue();
  vi.spyOn(JanusViewerClient.prototype, "joinRoom").mockResolvedValue();
  sharedStore.set(userCell, { id: "me", name: "Me", email: "" });
  const streams = openMeetingStreams({ endOwnPresentation() {}, requestList() {} });
  const live = openLiveView({
    watchStream: async (roomId) => ({
      roomId,
      userId: "ben",
      streamType: "webrtc",
      server: { wsUrl: "ws://gateway" },
    }),
    reportNoPublisher() {},
  });
  onTestFinished(() => {
    live.close();
    streams.close();
    meetingRoomStreams.clearMeetingRoomStreams();
    vi.unstubAllGlobals();
  });
  streams.takeFullList([entry("ann", "1"), entry("ben", "2")]);
  meetingRoomStreams.setActiveRoomId("2");
  await vi.waitFor(() => expect(sharedStore.get(liveRoomAtom)?.roomId).toBe("2"));
  return { streams, live };
}

type Watching = Awaited<ReturnType<typeof watchSecond>>;

test.each<[what: string, change: (watching: Watching) => unknown, shown: string]>([
  ["their presenter gets another room", ({ streams }) => streams.takeStarted(entry("ben", "3")), "3"],
  [
    "their presenter goes on with a file",
    ({ streams }) => streams.takeStarted(entry("ben", "3", "dam")),
    "3",
  ],
  ["the gateway's connection is lost", () => sharedStore.get(liveRoomAtom)?.client.disconnect(), "2"],
  ["the page is offline", ({ live }) => live.removeAll(), "2"],
])("viewers stay with the presentation that they watch when %s", async (_what, change, shown) => {
  const watching = await watchSecond();
  await change(watching);
  await Promise.resolve();
  expect(sharedStore.get(activeRoomIdAtom)).toBe(shown);
});

test("a presentation that can't be reached is tried at once when the viewer picks it again", async () => {
  const { live } = await watchSecond();
  live.removeAll();
  tellStage({ type: "givenUp", roomId: "2" });
  expect([sharedStore.get(isStageUnreachableAtom), sharedStore.get(liveRoomAtom)]).toEqual([true, null]);
  meetingRoomStreams.setActiveRoomId("2");
  await vi.waitFor(() => expect(sharedStore.get(liveRoomAtom)?.roomId).toBe("2"));
});

test("who was refused a presentation can watch another presenter's in the same room", async () => {
  const { streams } = await watchSecond();
  tellRoomEvent("watch-refused", { roomId: "2" });
  expect(sharedStore.get(liveRoomAtom)).toBeNull();
  streams.takeFullList([entry("cat", "2")]);
  await vi.waitFor(() => expect(sharedStore.get(liveRoomAtom)?.roomId).toBe("2"));
});
