import { useCallback, useEffect, useMemo, useRef } from "react";
import { meetingApi } from "../../api/meetingApi";
import { setGuestAccessRefusedHandler } from "../../api/playbackAuth";
import { publisherEvents } from "../../realtime/events/publisher";
import { streamEvents } from "../../realtime/events/streams";
import { onEvents } from "../../realtime/onEvents";
import { useParticipantsMessages } from "../../realtime/useParticipantsMessages";
import { watchBlockAtom } from "../../stores/meetingRoomState";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { openMeetingStreams } from "./meetingStreams";
import { tellRoomEvent } from "./roomEvents";
import { withWatermark } from "./streamList";
import { changeStreamList, streamListAtom } from "./streamsState";
import { createStreamWatch } from "./streamWatch";
import { takeWatchAnswer, takeWatchRefusal } from "./watchAnswers";
import { blockRefusedGuest } from "./watchBlock";

const FIRST_REQUEST_MS = 500;
/** What changed while the connection was down, or between list and connection, is in the second list. */
const SECOND_REQUEST_MS = 3000;

/** What the latest response to a watch request said of the room. */
const getVideoRoom = (roomId: string) =>
  sharedStore.get(streamListAtom).videoRooms.find(({ id }) => id === roomId) ?? null;

/** The meeting's presentations, and the way to watch one. Mounted once, by the meeting's room. */
export function useStreams(meetingId: string) {
  const messages = useParticipantsMessages(meetingId);
  const { socket, isConnected, sendMessage } = messages;
  const latest = useRef(messages);
  latest.current = messages;
  const { streams, videoRooms, watermarks, isLoading } = useAtomValue(streamListAtom);

  /** The connection that the latest list came by; it has another id each time. */
  const listedBy = useRef<string>(undefined);
  const requestList = useCallback(() => latest.current.sendMessage("request-streams-sync", {}), []);
  const rooms = useRef<{
    streams: ReturnType<typeof openMeetingStreams>;
    watch: ReturnType<typeof createStreamWatch>;
  }>(undefined);

  useEffect(() => {
    const watch = createStreamWatch({
      isConnected: () => latest.current.socket?.connected ?? false,
      isListCurrent: () => latest.current.socket?.id === listedBy.current,
      requestList,
      send: (request) => latest.current.sendMessage("watch-stream", request),
      recordOf: getVideoRoom,
    });
    const meetingStreams = openMeetingStreams({
      requestList,
      mayPresentHere: async () => {
        const { permissionRole, canPresent } = await meetingApi.getPermissionsMe(meetingId);
        return permissionRole !== "viewer" || canPresent;
      },
      endOwnPresentation: () => meetingApi.disconnect(),
    });
    rooms.current = { streams: meetingStreams, watch };
    sharedStore.set(watchBlockAtom, null);
    setGuestAccessRefusedHandler(blockRefusedGuest);
    return () => {
      setGuestAccessRefusedHandler(null);
      watch.close();
      meetingStreams.close();
    };
  }, [meetingId, requestList]);

  useEffect(() => {
    if (!socket) return;
    const held = () => rooms.current;
    const stopStreams = onEvents(socket, streamEvents.toPage, {
      "streams-sync": ({ type, streams: list }) => {
        if (type !== "full") return;
        const isRestored = listedBy.current !== undefined && listedBy.current !== socket.id;
        listedBy.current = socket.id;
        void held()?.streams.takeFullList(list);
        if (isRestored) tellRoomEvent("channel-restored", null);
      },
      "stream-started": (entry) => void held()?.streams.takeStarted(entry),
      "stream-stopped": ({ roomId, publisherId }) => held()?.streams.takeStopped(roomId, publisherId),
      "stream-info-updated": (info) => held()?.streams.takeInfo(info),
      "watermark-updated": ({ roomId, text, positionX, positionY, size }) =>
        changeStreamList((list) =>
          withWatermark(list, roomId, { text, position: { x: positionX, y: positionY }, size }),
        ),
      "stream-ready": (answer) => {
        held()?.watch.takeAnswer(answer);
        takeWatchAnswer(answer);
      },
      "watch-stream-error": (refusal) => {
        const current = held();
        current?.watch.takeRefusal(refusal.roomId, refusal.error, refusal.code);
        if (current) takeWatchRefusal(refusal, current.streams);
      },
      "miris-shared-orientation-control": ({ roomId, sharedOrientationControl }) =>
        held()?.streams.takeSharedOrientation(roomId, sharedOrientationControl),
    });
    const stopSwitches = onEvents(socket, publisherEvents.toPage, {
      "switch-source": ({ roomId }) => tellRoomEvent("resubscribe-janus", { roomId }),
    });
    return () => {
      stopStreams();
      stopSwitches();
    };
  }, [socket]);

  useEffect(() => {
    if (!isConnected) return;
    // A text watermark may have been switched on during the interruption.
    if (listedBy.current !== undefined && listedBy.current !== latest.current.socket?.id) requestList();
    const timer = setTimeout(requestList, isLoading ? FIRST_REQUEST_MS : SECOND_REQUEST_MS);
    return () => clearTimeout(timer);
  }, [isConnected, isLoading, requestList]);

  const actions = useMemo(
    () => ({
      watchStream: (...request: Parameters<ReturnType<typeof createStreamWatch>["watchStream"]>) =>
        rooms.current?.watch.watchStream(...request) ?? Promise.reject(new Error("Component unmounted")),
      getVideoRoom,
      removeStream: (roomId: string, options?: { skipSync?: boolean }) =>
        rooms.current?.streams.removeStream(roomId, options),
      reportNoPublisher: (roomId: string) => latest.current.sendMessage("report-no-publisher", { roomId }),
    }),
    [],
  );

  return { streams, videoRooms, watermarks, isLoading, sendMessage, ...actions };
}
