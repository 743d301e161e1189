import type { WatchAnswer } from "../../realtime/events/streams";
import { StreamMode } from "../../stores/vocabulary";
import type { VideoRoomRecord } from "./streamList";
import type { WatchRefusal } from "./watchBlock";
import { WatchStreamError } from "./watchErrors";

const ANSWER_LIMIT_MS = 20_000;

export interface WatchRequest {
  roomId: string;
  displayName?: string;
  deviceType?: string;
  operatingSystem?: string;
}

interface StreamWatchDeps {
  isConnected: () => boolean;
  /** False from a new connection on until its first list has come. */
  isListCurrent: () => boolean;
  requestList: () => void;
  sendMessage: (request: WatchRequest) => void;
  /** What an earlier response said of the room. */
  recordOf: (roomId: string) => VideoRoomRecord | null;
  /** Called for every answer, also for one that nobody waits for any more. */
  onStreamReady: (answer: WatchAnswer) => void;
  onWatchError: (refusal: WatchRefusal) => void;
}

interface PendingWatch {
  answer: Promise<WatchAnswer>;
  resolve: (answer: WatchAnswer) => void;
  reject: (reason: Error) => void;
  timer: ReturnType<typeof setTimeout>;
}

function answerFromRecord(record: VideoRoomRecord | null): WatchAnswer | null {
  if (!record?.server?.wsUrl || record.stream_type !== StreamMode.WebRTC) return null;
  const { id, user_id: userId, pin, stream_type: streamType, server, damMetadata } = record;
  return { roomId: id, userId, pin, streamType, server: { wsUrl: server.wsUrl }, damMetadata };
}

/** Requests permission to watch rooms; concurrent callers share one request. */
export function createStreamWatch(deps: StreamWatchDeps) {
  const { isConnected, isListCurrent, requestList, sendMessage, recordOf } = deps;
  const pending = new Map<string, PendingWatch>();

  const finish = (roomId: string | null | undefined, settle: (watch: PendingWatch) => void) => {
    const watch = roomId && pending.get(roomId);
    if (!watch) return;
    pending.delete(roomId);
    clearTimeout(watch.timer);
    settle(watch);
  };

  const waitForAnswer = (roomId: string): Promise<WatchAnswer> => {
    let resolve!: PendingWatch["resolve"];
    let reject!: PendingWatch["reject"];
    const answer = new Promise<WatchAnswer>((...settle) => {
      [resolve, reject] = settle;
    });
    const timer = setTimeout(
      () => finish(roomId, () => reject(new Error("Watch stream timeout"))),
      ANSWER_LIMIT_MS,
    );
    pending.set(roomId, { answer, resolve, reject, timer });
    return answer;
  };

  const rejectAll = (reason: string) => {
    for (const roomId of [...pending.keys()]) finish(roomId, ({ reject }) => reject(new Error(reason)));
  };

  return {
    watchStream(
      roomId: string,
      displayName?: string,
      deviceType?: string,
      operatingSystem?: string,
    ): Promise<WatchAnswer> {
      const request = { roomId, displayName, deviceType, operatingSystem };
      const running = pending.get(roomId);
      if (running) {
        sendMessage(request);
        return running.answer;
      }
      if (!isConnected()) return Promise.reject(new Error("WebSocket not connected"));
      // The presenter may have turned on the forensic watermark meanwhile. The caller retries with the new list.
      if (!isListCurrent()) {
        requestList();
        return Promise.reject(new Error("The list of streams is older than the connection"));
      }
      sendMessage(request);
      // What the record says is enough to begin with; the service's response brings what has changed since.
      const known = answerFromRecord(recordOf(roomId));
      return known ? Promise.resolve(known) : waitForAnswer(roomId);
    },

    takeAnswer(answer: WatchAnswer): void {
      finish(answer.roomId, ({ resolve }) => resolve(answer));
      deps.onStreamReady(answer);
    },

    takeRefusal(refusal: WatchRefusal): void {
      finish(refusal.roomId, ({ reject }) => reject(new WatchStreamError(refusal.error, refusal.code)));
      deps.onWatchError(refusal);
    },

    /** The responses would have come over the connection that has ended. */
    noteChannelLost: () => rejectAll("WebSocket not connected"),
    close: () => rejectAll("Component unmounted"),
  };
}
