import type { DesktopApi, NativeCallResult } from "../../src/shared/desktopApi";
import type { EngineSourceVideo, StreamingStatus } from "../../src/shared/streamingStatus";
import type { PublisherSeat, PublisherSeatLock } from "../api/meetingApi";
import { protectionSyncedAtom } from "../policy/securityState";
import { workAtom } from "../stores/activityState";
import { sharedStore } from "../stores/sharedStore";
import type { ConnectionStatus } from "../stores/vocabulary";
import { createStreaming, type StreamingDeps } from "./createStreaming";
import { createTestSeat, type TestSeatOptions } from "./seat/testSeat";
import { setPublisherRoomId, setSelectedSource, setStreamingStatus } from "./store/presentationSetters";

export interface TestStreamingOptions extends Partial<StreamingDeps>, Partial<TestSeatOptions> {
  publish?: () => Promise<NativeCallResult>;
  stopPublish?: () => Promise<NativeCallResult>;
  /** The engine reports the outcome of a start or stop only with `report`. */
  isEngineSlow?: boolean;
  /** The service grants no seat before. */
  seatGranted?: Promise<void>;
}

/**
 * For tests: presenting against a service and an engine that log what is asked of them. The engine starts on
 * window 7, and has the windows below 10, no screens, and every file but "gone.mp4". It can't open "damaged.mp4".
 */
export function createTestStreaming({
  publish = async () => ({ success: true }),
  stopPublish = async () => ({ success: true }),
  isEngineSlow = false,
  seatGranted,
  lockSeat,
  releaseSeat,
  ...deps
}: TestStreamingOptions = {}) {
  const log: string[] = [];
  const locks: PublisherSeatLock[] = [];
  const held = createTestSeat({
    lockSeat:
      lockSeat ??
      (async (request) => {
        const room = locks.push(request);
        log.push(`lock ${room}`);
        await seatGranted;
        return {
          video_room_id: room,
          server: { wsUrl: "ws://gateway" },
          meetingWithRoles: [],
        } as PublisherSeat;
      }),
    releaseSeat: releaseSeat ?? (async (room) => void log.push(`release ${room}`)),
  });
  let video: EngineSourceVideo = { type: "window", windowId: 7 };
  let janus: ConnectionStatus = "disconnected";
  let isAudible = true;
  const audibleWindows: number[] = [];
  const status = (): StreamingStatus => ({ source: { video }, publishers: { janus } });
  const show = async (next = video) => {
    video = next;
    streaming.takeStatus(status());
    return { success: true };
  };
  const select = async (next: EngineSourceVideo) => {
    if (video.type !== next.type) await show({ type: "none" });
    return show(next);
  };
  const report = (next: ConnectionStatus) => {
    janus = next;
    return show();
  };
  const clearEngine = () => show({ type: "none" });
  let openings = 0;
  const engine: Partial<DesktopApi["streaming"]> = {
    getStatus: async () => status(),
    clearSource: clearEngine,
    async setAudioEnabled(isOn) {
      isAudible = isOn;
      return show();
    },
    selectScreenSource: async () => ({ success: false, error: "No such display" }),
    async selectWindowSource(windowId) {
      if (windowId >= 10) return { success: false, reason: "id_not_in_list" };
      if (isAudible) audibleWindows.push(windowId);
      return select({ type: "window", windowId });
    },
    async selectFileSource(filePath) {
      if (filePath.endsWith("gone.mp4")) return { success: false, error: "File not found" };
      if (filePath.endsWith("damaged.mp4")) return { success: false };
      isAudible = true;
      openings += 1;
      return select({
        type: "file",
        filePath,
        playback: { currentTime: 0, duration: filePath.endsWith("shot.mp4") ? 8 : 60 },
      });
    },
    pausePlayback: () => show({ ...video, playback: { ...video.playback, isPlaying: false } }),
    seekTo: (currentTime) => show({ ...video, playback: { ...video.playback, currentTime } }),
    setLoop: (isLooping) => show({ ...video, playback: { ...video.playback, isLooping } }),
    async startJanusPublishing(payload) {
      log.push(`publish ${payload["streaming.roomId"]}`);
      const answer = await publish();
      if (!answer.success) return answer;
      return report(isEngineSlow ? "connecting" : "publishing");
    },
    async stopJanusPublishing() {
      log.push("stop engine");
      const answer = await stopPublish();
      if (!answer.success) return answer;
      return report(isEngineSlow ? janus : "disconnected");
    },
  };

  sharedStore.set(protectionSyncedAtom, true);
  sharedStore.set(workAtom, []);
  setPublisherRoomId(null);
  setSelectedSource(null);
  setStreamingStatus(null);
  const streaming = createStreaming({
    engine: () => engine as DesktopApi["streaming"],
    held,
    findRoute: async () => ({ anycastIp: null, isThroughAccelerator: false, iceServers: [] }),
    startUrl: async () => null,
    announceSource: () => {},
    announceReady: () => void log.push("ready"),
    clearRoomPlayback: (room) => void log.push(`clear ${room}`),
    pauseRoomAt: (room, position) => void log.push(`pause ${room} at ${position}`),
    loopRoom: (room) => void log.push(`loop ${room}`),
    sendWatermark: () => {},
    warn: (title) => void log.push(`warning: ${title}`),
    showError: (...texts) => void log.push(`error: ${texts.join(" / ")}`),
    tellSeatKept: () => void log.push("seat kept"),
    askToSignIn: () => void log.push("asks to sign in"),
    ...deps,
  });
  return {
    ...{ ...streaming, engine, held, log, locks, audibleWindows, report, clearEngine },
    engineSource: () => video,
    openings: () => openings,
  };
}
