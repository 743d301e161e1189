// @vitest-environment jsdom
import { beforeEach, expect, it, vi } from "vitest";
import { webrtcFilePlaybackStateAtom } from "../../playback/sync/playbackState";
import type { StreamEntry } from "../../realtime/events/streams";
import { connectedMeetingId, connectWebSocket, disconnectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { meetingPermissionsAtom, NO_MEETING_PERMISSIONS } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { NO_STREAMS } from "../streams/streamList";
import { changeStreamList } from "../streams/streamsState";
import { restWhileUnseen } from "./restWhileUnseen";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

const MINUTE = 60_000;

function look(isHidden: boolean): void {
  vi.spyOn(document, "hidden", "get").mockReturnValue(isHidden);
  document.dispatchEvent(new Event("visibilitychange"));
}

function floatVideo(element: Element | null | undefined): void {
  Object.defineProperty(document, "pictureInPictureElement", { configurable: true, value: element });
}

const stopPresenting = () => changeStreamList(() => NO_STREAMS);

function present(film?: "playing" | "paused", streamType: StreamEntry["streamType"] = "webrtc"): void {
  const stream = { roomId: "7", userId: "eve", streamType } as StreamEntry;
  changeStreamList((list) => ({ ...list, streams: [stream] }), { type: "started", presenterId: "eve" });
  const state = { isBuffering: false, controlsDisabled: false, isLooping: false, duration: 60 };
  const isPlaying = film === "playing";
  sharedStore.set(webrtcFilePlaybackStateAtom, film ? { ...state, roomId: "7", isPlaying } : null);
}

let reportResting = vi.fn();

beforeEach(() => {
  vi.useFakeTimers();
  look(false);
  floatVideo(null);
  stopPresenting();
  disconnectWebSocket();
  connectWebSocket("robin", { meetingId: "review" });
  sharedStore.set(meetingPermissionsAtom, NO_MEETING_PERMISSIONS);
  reportResting = vi.fn();
  const end = restWhileUnseen(reportResting);
  return () => {
    end();
    vi.useRealTimers();
  };
});

it("leaves the meeting once nobody has looked for some minutes in a row, until somebody does", () => {
  present();
  stopPresenting();
  vi.advanceTimersByTime(60 * MINUTE);
  look(true);
  vi.advanceTimersByTime(2 * MINUTE);
  look(false);
  look(true);
  vi.advanceTimersByTime(2 * MINUTE);
  expect(connectedMeetingId()).toBe("review");
  vi.advanceTimersByTime(MINUTE);
  expect(connectedMeetingId()).toBeUndefined();
  expect(reportResting).toHaveBeenLastCalledWith(true);
  look(false);
  expect(reportResting).toHaveBeenLastCalledWith(false);
});

it.each([
  ["leaves what plays after a sleep, which can be another client's film", 10, undefined, null],
  ["leaves it also where the browser doesn't tell whether its video floats", 10, undefined, undefined],
  ["stays after a sleep with a video that floats", 10, "review", document.body],
  ["stays with a film through a short outage", 1, "review", null],
])("%s", (_rule, minutes, meeting, floating) => {
  floatVideo(floating);
  testSocket().open("1");
  present("playing");
  look(true);
  vi.setSystemTime(Date.now() + minutes * MINUTE);
  testSocket().open("2");
  expect(connectedMeetingId()).toBe(meeting);
});

it.each([
  ["a paused film", () => present("paused")],
  ["a scene", () => present(undefined, "miris")],
])("leaves %s after half an hour", (_what, show) => {
  show();
  look(true);
  vi.advanceTimersByTime(29 * MINUTE);
  expect(connectedMeetingId()).toBe("review");
  vi.advanceTimersByTime(MINUTE);
  expect(connectedMeetingId()).toBeUndefined();
});

it.each([
  ["of somebody who came early", () => {}],
  ["that shows a window", () => present()],
  ["that plays a film", () => present("playing")],
  [
    "whose paused film floats over other windows",
    () => {
      present("paused");
      floatVideo(document.body);
    },
  ],
  [
    "whose paused film may float there without the page's knowledge",
    () => {
      present("paused");
      floatVideo(undefined);
    },
  ],
  [
    "of somebody who may present, perhaps from another program",
    () => {
      present();
      stopPresenting();
      sharedStore.set(meetingPermissionsAtom, { ...NO_MEETING_PERMISSIONS, canPresent: true });
    },
  ],
])("keeps an unseen page in the meeting %s", (_whose, begin) => {
  begin();
  look(true);
  vi.advanceTimersByTime(600 * MINUTE);
  expect(connectedMeetingId()).toBe("review");
});
