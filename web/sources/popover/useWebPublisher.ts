import { useEffect, useMemo } from "react";
import { isPositiveNumber } from "../../lib/numbers";
import { isWebKitNotChrome } from "../../platform/platform";
import {
  applyPlaybackAction,
  type PublisherPlayerControls,
} from "../../playback/publisher/applyPlaybackAction";
import { fileIdentity, recordMatchesWebrtcFile } from "../../playback/publisher/fileIdentity";
import { PERIODIC_ACK_MS, type PublisherPlayer } from "../../playback/publisher/publisherPlaybackSync";
import { usePublisherPlaybackSync } from "../../playback/publisher/usePublisherPlaybackSync";
import { webFileFramePathAtom } from "../../playback/realTime/webFileFramePath";
import { frameDurationFromFps } from "../../playback/sync/frameMath";
import { PLAYBACK_STATE_EVENT, playbackStateMessage } from "../../playback/sync/playbackStateMessage";
import { createMp4PlayerAdapter } from "../../playback/sync/playerAdapter";
import { useServerTimeSync } from "../../playback/sync/serverClock";
import { forensicActiveAtom } from "../../policy/securityState";
import { type WebFilePlayer, webFilePlayerElementView } from "../../publishing/filePlayer/webFilePlayer";
import type { PtsStampingHandle } from "../../publishing/realTime/attachPtsStamping";
import {
  isWebPublishInFlight,
  webPublisherLifecycleView,
} from "../../publishing/realTime/createWebPublisherController";
import type { WebPublisherHost } from "../../publishing/realTime/gatewaySender";
import {
  webPublisherController as controller,
  webPublisherAtom,
} from "../../publishing/realTime/webPublisherController";
import { usePublisherHeartbeat } from "../../realtime/publisherHeartbeat";
import { getSocket, onEachConnection } from "../../realtime/socket";
import { browserFileList, localFileListAtom } from "../../stores/browserFileList";
import { currentUserIdAtom } from "../../stores/identityState";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { usePublisherReadyFailedHandler } from "../../streaming/seat/usePublisherReadyFailedHandler";
import { useStreamingActions } from "../../streaming/useStreaming";

/** Read when a start needs it. */
const host: WebPublisherHost = {
  get userId() {
    return sharedStore.get(currentUserIdAtom) ?? undefined;
  },
  getForensicWatermarkingEnabled: () => sharedStore.get(forensicActiveAtom),
};

/** Keeps the browser publisher tied to the room and to a file's playback. Mount exactly one. */
export function useWebPublisher() {
  const { lifecycle, error } = useAtomValue(webPublisherAtom);
  const { kind, file, fileName, previewStream } = webPublisherLifecycleView(lifecycle);
  const isInFlight = isWebPublishInFlight(lifecycle);
  const isFile = kind === "file";
  const presentedFile = isInFlight ? file : null;
  const roomId = lifecycle.status === "publishing" ? lifecycle.roomId : null;

  useEffect(() => {
    controller.setHost(host);
    return controller.registerConsumer();
  }, []);
  useEffect(() => {
    if (!presentedFile) return;
    const { files } = sharedStore.get(localFileListAtom);
    browserFileList.setPresenting(files.find(({ file }) => file === presentedFile)?.id ?? null);
    return () => browserFileList.setPresenting(null);
  }, [presentedFile]);
  const isFilePreviewed = lifecycle.status === "preview" && isFile;
  const isFileSelected = useAtomValue(localFileListAtom).selectedId !== null;
  useEffect(() => {
    // It was withdrawn, such as by DRM, which no real-time stream can carry.
    if (isFilePreviewed && !isFileSelected) void controller.stop();
  }, [isFilePreviewed, isFileSelected]);
  usePublisherHeartbeat({ isStreaming: roomId !== null });
  const { stopStreaming } = useStreamingActions();
  // The capture waits for the next Start, which a stop with any other reason would end.
  usePublisherReadyFailedHandler({
    onCancel: () => stopStreaming("connection-lost"),
    enabled: isInFlight,
    getOwnRoomId: controller.getOwnedRoomId,
  });
  useServerTimeSync();
  usePublishedFileSync(roomId, roomId ? controller.getFilePlayer() : null);
  return { state: lifecycle.status, kind, fileName, previewStream, error, ...controller };
}

function usePublishedFileSync(roomId: string | null, filePlayer: WebFilePlayer | null): void {
  const player = useMemo(
    () => (filePlayer ? asPublisherPlayer(filePlayer, controller.getPtsStamping()) : NO_PLAYER),
    [filePlayer],
  );
  const { ackNow } = usePublisherPlaybackSync({ ...player, roomId, enabled: filePlayer !== null });

  useEffect(() => {
    if (!filePlayer) return;
    sharedStore.set(webFileFramePathAtom, filePlayer.describeSource().engine);
    return () => sharedStore.set(webFileFramePathAtom, null);
  }, [filePlayer]);

  useEffect(() => {
    if (!roomId || !filePlayer) return;
    const announce = () => {
      const state = {
        roomId,
        currentTime: filePlayer.getCurrentTime(),
        duration: filePlayer.getDuration(),
        isPlaying: !filePlayer.isPaused(),
        isLooping: filePlayer.isLooping(),
        sourceType: "file",
      };
      const message = playbackStateMessage(state, fileIdentity(filePlayer.file.name));
      getSocket()?.emit(PLAYBACK_STATE_EVENT, { ...message, webPublisher: true });
    };
    // The first message makes the room's playback record, without which nobody can steer the file.
    const stopAnnouncing = onEachConnection(announce);
    filePlayer.on("looping-change", announce);
    filePlayer.on("durationchange", announce);
    const adapter = createMp4PlayerAdapter(webFilePlayerElementView(filePlayer));
    adapter.subscribe(ackNow, ["ended"]);
    return () => {
      stopAnnouncing();
      filePlayer.off("looping-change", announce);
      filePlayer.off("durationchange", announce);
      adapter.dispose();
    };
  }, [roomId, filePlayer, ackNow]);
}

const NO_PLAYER: PublisherPlayer = {
  pipe: "webrtc",
  getLocal: () => null,
  apply() {},
  getReport: () => ({}),
  periodicAckMs: null,
};

function asPublisherPlayer(player: WebFilePlayer, stamping: PtsStampingHandle | null): PublisherPlayer {
  const identity = fileIdentity(player.file.name);
  const exact = stamping?.active() ? stamping : null;
  const frameDuration = frameDurationFromFps(stamping?.fps());
  const seek = (position: number | null) => position !== null && player.seek(position);
  const controls: PublisherPlayerControls = {
    setLoop: (loop) => player.setLooping(loop),
    seek,
    play(position) {
      seek(position);
      // Not awaited: a play that the browser holds back must not block the next record.
      player.play().catch((error: unknown) => console.warn("[useWebPublisher] play() failed:", error));
    },
    pause(position) {
      player.pause();
      seek(position);
    },
    ...(exact && {
      async pauseExactAt(time: number) {
        const target = exact.exactTarget(time);
        return target !== null && (await player.pauseExact(target, { webkit: isWebKitNotChrome() })) !== null;
      },
    }),
  };
  return {
    pipe: "webrtc",
    isForSource: (record) => recordMatchesWebrtcFile(record, identity),
    frameDuration: () => frameDuration,
    getLocal: () => ({
      isPlaying: !player.isPaused(),
      currentTime: player.getCurrentTime(),
      loop: player.isLooping(),
    }),
    apply: (action, record) => applyPlaybackAction(controls, action, record, frameDuration),
    getReport() {
      const duration = player.getDuration();
      const fileFrame = exact?.currentFrame() ?? null;
      return {
        reportedPos: player.getCurrentTime(),
        ...(isPositiveNumber(duration) && { duration, durationFinal: true }),
        ...(fileFrame !== null && { fileFrame }),
      };
    },
    periodicAckMs: PERIODIC_ACK_MS,
  };
}
