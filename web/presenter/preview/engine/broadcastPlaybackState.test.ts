// @vitest-environment jsdom

import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { EnginePlayback } from "../../../../src/shared/streamingStatus";
import { fileIdentity } from "../../../playback/publisher/fileIdentity";
import { getPlaybackRecordChannel } from "../../../playback/sync/playbackRecordChannel";
import { serverNow } from "../../../playback/sync/serverClock";
import type { PlaybackRecord } from "../../../realtime/events/playback";
import type { WebrtcPlaybackState } from "../../../realtime/events/streams";
import { connectWebSocket, disconnectWebSocket } from "../../../realtime/socket";
import { testSocket } from "../../../realtime/testSocket";
import { sharedStore } from "../../../stores/sharedStore";
import {
  setPublisherRoomId,
  setSelectedSource,
  setStreamingStatus,
} from "../../../streaming/store/presentationSetters";
import { reopeningsAtom } from "../../../streaming/store/streamingState";
import { broadcastPlaybackState } from "./broadcastPlaybackState";

vi.mock("socket.io-client", () => import("../../../realtime/testSocket"));

const select = (filePath: string) => setSelectedSource({ type: "file", filePath });
const report = (filePath: string, playback: EnginePlayback) =>
  setStreamingStatus({
    source: { video: { type: "file", filePath, playback: { currentTime: 5, duration: 60, ...playback } } },
  });

let presentation: AbortController;
let sent: WebrtcPlaybackState[];

beforeEach(() => {
  vi.useFakeTimers();
  [presentation, sent] = [new AbortController(), []];
  connectWebSocket("iris");
  testSocket().open("a");
  testSocket().on("webrtc-playback-state", (state) => sent.push(state));
  select("/a.mp4");
  report("/a.mp4", {});
  broadcastPlaybackState("1", presentation.signal);
});
afterEach(() => {
  presentation.abort();
  disconnectWebSocket();
  vi.useRealTimers();
});

it("sends the start, each play and pause and each paused frame, but no progress and no loop alone", () => {
  const exact = { frameDurationNext: 0.04, frameDurationExact: true };
  report("/a.mp4", { isLooping: true });
  report("/a.mp4", { isPlaying: true });
  report("/a.mp4", { isPlaying: true, currentTime: 6 });
  report("/a.mp4", { currentTime: 7, ...exact });
  report("/a.mp4", { currentTime: 7.04, ...exact });
  presentation.abort();
  expect(sent.map(({ currentTime, cleared }) => cleared ?? currentTime)).toEqual([5, 5, 7, 7.04, true]);
});

it("never sends the former file's position under the new file's identity", () => {
  select("/b.mp4");
  report("/a.mp4", { isPlaying: true });
  report("/b.mp4", { currentTime: 0 });
  expect(sent.slice(1)).toMatchObject([{ currentTime: 0, fileId: fileIdentity("/b.mp4") }]);
});

it("goes on with the file that is live while another one is being opened", () => {
  setPublisherRoomId("1", { type: "file", filePath: "/a.mp4" });
  select("/b.mp4");
  vi.advanceTimersByTime(5_000);
  report("/a.mp4", { isPlaying: true });
  setPublisherRoomId(null);
  expect(sent.slice(1)).toMatchObject([{ isPlaying: true, fileId: fileIdentity("/a.mp4") }]);
});

it("doesn't tell the room of the beginning of a film that is opened again, until it is back at its place", () => {
  const record = { v: 1, roomId: "1", epoch: 1, version: 1, kind: "file", pipe: "webrtc", state: "playing" };
  const place = {
    anchorPos: 30,
    anchorServerMs: serverNow(),
    rate: 1,
    loop: false,
    duration: 60,
    sealed: true,
  };
  getPlaybackRecordChannel().adopt("1", { ...record, ...place } as PlaybackRecord);
  report("/a.mp4", { isPlaying: true, currentTime: 30 });
  sent.length = 0;
  sharedStore.set(reopeningsAtom, (count) => count + 1);
  report("/a.mp4", { currentTime: 0, duration: 64 });
  report("/a.mp4", { currentTime: 0, duration: 64, isPlaying: true });
  report("/a.mp4", { currentTime: 30.1, duration: 64, isPlaying: true });
  expect(sent).toMatchObject([{ currentTime: 30.1, duration: 64, isPlaying: true }]);
});

it("marks the resend after a reconnect as a repetition, unless the position has moved", () => {
  testSocket().open("b");
  report("/a.mp4", { currentTime: 9 });
  testSocket().open("c");
  expect(sent.map(({ persistOnly }) => persistOnly)).toEqual([undefined, true, undefined]);
});

it("doesn't clear a room that can be another device's by the next connection", () => {
  testSocket().lose();
  sent.length = 0;
  presentation.abort();
  expect(sent).toEqual([]);
});
