import type { EnginePlayback } from "../../../../src/shared/streamingStatus";
import { fileIdentity } from "../../../playback/publisher/fileIdentity";
import { getPlaybackRecordChannel } from "../../../playback/sync/playbackRecordChannel";
import { playbackRegistry } from "../../../playback/sync/playbackRegistry";
import {
  clearPlaybackState,
  exactFrameDurations,
  isRedundantPlaybackState,
  PLAYBACK_STATE_EVENT,
  playbackStateMessage,
  publishedPlaybackOf,
} from "../../../playback/sync/playbackStateMessage";
import { diffRecordAgainstPlayer } from "../../../playback/sync/reconcilePlaybackRecord";
import { serverNow } from "../../../playback/sync/serverClock";
import { connectedSocket, onEachConnection } from "../../../realtime/socket";
import { shownSourceAtom } from "../../../stores/presentation";
import { atom, sharedStore } from "../../../stores/sharedStore";
import { isModeSwitchInProgress } from "../../../streaming/store/streamingGuards";
import {
  playbackStateAtom,
  reopeningsAtom,
  streamingFilePathAtom,
} from "../../../streaming/store/streamingState";

/** The longest wait for the engine to report the file that was selected, and the place where the room stands. */
const NATIVE_PATH_SETTLE_MS = 3000;

/** How the room knows the real-time file that is live. What is picked meanwhile is selected before viewers see it. */
export const desktopFileIdAtom = atom((get) => {
  const source = get(shownSourceAtom);
  return source?.type === "file" ? fileIdentity(source.filePath, source.fileSize) : null;
});

/** Mirrors the engine's playback to a room whenever it changes in a way that viewers cannot work out. */
export function broadcastPlaybackState(roomId: string, signal: AbortSignal): void {
  let last: { change: string; frameKey: string } | undefined;
  let settling: { timer: ReturnType<typeof setTimeout>; isOver: boolean } | undefined;
  /** The film on air was opened once more, and the engine hasn't been seen at the room's place since. */
  let isReturning = false;

  function isInPlace({
    currentTime = 0,
    isPlaying = false,
    isLooping: loop = false,
  }: EnginePlayback): boolean {
    const record = getPlaybackRecordChannel().get(roomId);
    if (!record) return true;
    const { action } = diffRecordAgainstPlayer(record, { currentTime, isPlaying, loop }, serverNow());
    return action === null;
  }

  /**
   * The state of the former file must not go out under the new one's identity: it would set the room's position. Nor
   * must the beginning of one that was opened again.
   */
  function isEngineBehind(playback: EnginePlayback): boolean {
    const enginePath = sharedStore.get(streamingFilePathAtom);
    const isFormerFile = Boolean(enginePath) && enginePath !== sharedStore.get(shownSourceAtom)?.filePath;
    isReturning &&= !isInPlace(playback);
    if (!isFormerFile && !isReturning) {
      clearTimeout(settling?.timer);
      settling = undefined;
      return false;
    }
    settling ??= {
      isOver: false,
      timer: setTimeout(() => {
        if (settling) settling.isOver = true;
        send();
      }, NATIVE_PATH_SETTLE_MS),
    };
    return !settling.isOver;
  }

  function send(isResend = false): void {
    const playback = sharedStore.get(playbackStateAtom);
    const state = publishedPlaybackOf(roomId, playback);
    const fileId = sharedStore.get(desktopFileIdAtom);
    const socket = connectedSocket();
    if (!playback || !state || !fileId || !socket || isModeSwitchInProgress()) return;
    if (isEngineBehind(playback)) return;
    const frames = exactFrameDurations(playback);
    const hasFrame = !state.isPlaying && (frames.next !== null || frames.prev !== null);
    const frameKey = hasFrame ? [state.currentTime, frames.next, frames.prev].join("|") : "";
    const change = [state.isPlaying, state.duration, fileId].join("|");
    const hasChanged = change !== last?.change || (frameKey !== "" && frameKey !== last.frameKey);
    if (!hasChanged && !isResend) return;
    const at = Date.now();
    const persistOnly =
      !hasChanged && isRedundantPlaybackState(playbackRegistry.desktopLastEmitted, state, at);
    socket.emit(PLAYBACK_STATE_EVENT, {
      ...playbackStateMessage(state, fileId, frames),
      ...(persistOnly && { persistOnly }),
    });
    last = { change, frameKey };
    playbackRegistry.desktopFileId = fileId;
    if (!persistOnly) playbackRegistry.desktopLastEmitted = { state, at };
  }

  const subscriptions = [playbackStateAtom, desktopFileIdAtom, streamingFilePathAtom].map((changing) =>
    sharedStore.sub(changing, () => send()),
  );
  subscriptions.push(
    sharedStore.sub(reopeningsAtom, () => {
      isReturning = true;
    }),
  );
  playbackRegistry.desktopRoomId = roomId;
  const stopResending = onEachConnection(() => send(true));
  signal.addEventListener("abort", () => {
    for (const unsubscribe of subscriptions) unsubscribe();
    stopResending();
    clearTimeout(settling?.timer);
    Object.assign(playbackRegistry, { desktopRoomId: null, desktopFileId: null, desktopLastEmitted: null });
    if (last) clearPlaybackState(roomId);
  });
}
