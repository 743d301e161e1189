import { setGuestAccessRefusedHandler } from "../../api/playbackAuth";
import { playbackEvents } from "../../realtime/events/playback";
import { publisherEvents } from "../../realtime/events/publisher";
import { streamEvents } from "../../realtime/events/streams";
import { hear } from "../../realtime/hear";
import { connectedSocket, getSocket, onEachConnection, onNodeSettled } from "../../realtime/socket";
import { stageRoomAtom, watchBlockAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { StreamMode } from "../../stores/vocabulary";
import { endUnlessSeen } from "../../streaming/seat/refusedPresentation";
import { openMeetingStreams } from "./meetingStreams";
import { followPlaybackStates, forgetPlaybackStates } from "./playbackStateListener";
import { tellRoomEvent } from "./roomEvents";
import { entryOfRoom } from "./streamList";
import { streamListAtom } from "./streamsState";
import { createStreamWatch } from "./streamWatch";
import { noteWatchRequest, takeWatchAnswer, takeWatchRefusal, takeWatermark } from "./watchAnswers";
import { blockRefusedGuest } from "./watchBlock";

/** The service sends the list when the connection stands; asking for it is the second chance. */
const FIRST_REQUEST_MS = 500;
/** What changed while the connection was down, or between list and connection, is in the second list. */
const SECOND_REQUEST_MS = 3000;

/** What the latest response to a watch request said of the room. */
const getVideoRoom = (roomId: string) =>
  sharedStore.get(streamListAtom).videoRooms.find(({ id }) => id === roomId) ?? null;

/** Keeps the meeting's list of presentations current over the event channel, and asks to watch them. */
export function openStreamsConnection() {
  let requestTimer: ReturnType<typeof setTimeout> | undefined;

  const requestList = () => void connectedSocket()?.emit("request-streams-sync", {});
  const isWaitingForList = () => sharedStore.get(streamListAtom).isLoading;
  const watch = createStreamWatch({
    isConnected: () => connectedSocket() !== null,
    isListCurrent: () => sharedStore.get(stageRoomAtom).isCurrent,
    requestList,
    sendMessage(request) {
      noteWatchRequest(request.roomId);
      getSocket()?.emit("watch-stream", request);
    },
    recordOf(roomId) {
      // Its presenter may have gone on with a film in the same room, which the record doesn't describe.
      const listed = entryOfRoom(sharedStore.get(streamListAtom), roomId);
      return listed?.streamType === StreamMode.WebRTC ? getVideoRoom(roomId) : null;
    },
    onStreamReady: takeWatchAnswer,
    onWatchError: (refusal) => takeWatchRefusal(refusal, streams),
  });
  const streams = openMeetingStreams({ requestList, endOwnPresentation: endUnlessSeen });
  sharedStore.set(watchBlockAtom, null);
  setGuestAccessRefusedHandler(blockRefusedGuest);

  const requestListLater = (delayMs: number) => {
    clearTimeout(requestTimer);
    requestTimer = setTimeout(requestList, delayMs);
  };

  const ends = [
    onNodeSettled(requestList),
    hear(streamEvents, {
      "streams-sync": ({ type, streams: list }) => {
        if (type !== "full") return;
        const isFirst = isWaitingForList();
        if (!streams.takeFullList(list)) return;
        if (isFirst) requestListLater(SECOND_REQUEST_MS);
        else tellRoomEvent("channel-restored", null);
      },
      "stream-started": streams.takeStarted,
      "stream-stopped": ({ roomId, publisherId, cause, reason }) =>
        streams.takeStopped(roomId, publisherId, cause, reason),
      "stream-info-updated": streams.takeInfo,
      "watermark-updated": ({ roomId, text, positionX, positionY, size }) =>
        takeWatermark(roomId, { text, position: { x: positionX, y: positionY }, size }),
      "stream-ready": watch.takeAnswer,
      "watch-stream-error": watch.takeRefusal,
      "miris-shared-orientation-control": ({ roomId, sharedOrientationControl }) =>
        streams.takeSharedOrientation(roomId, sharedOrientationControl),
    }),
    hear(publisherEvents, {
      "switch-source": ({ roomId, sourceType }) => streams.takeSwitch(roomId, sourceType),
    }),
    followPlaybackStates(),
    hear(playbackEvents, {
      "dam-source-changed": ({ roomId, damStats }) => damStats && streams.takeFilm(roomId, damStats),
    }),
  ];

  const stopFollowing = onEachConnection(({ signal }) => {
    signal.addEventListener("abort", () => {
      streams.noteChannelLost();
      watch.noteChannelLost();
    });
    const isFirst = isWaitingForList();
    // A text watermark may have been switched on during the interruption.
    if (!isFirst) requestList();
    requestListLater(isFirst ? FIRST_REQUEST_MS : SECOND_REQUEST_MS);
  });

  return {
    watchStream: watch.watchStream,
    getVideoRoom,
    removeStream: streams.removeStream,
    reportNoPublisher: (roomId: string) => void getSocket()?.emit("report-no-publisher", { roomId }),
    close() {
      watch.close();
      stopFollowing();
      for (const end of ends) end();
      clearTimeout(requestTimer);
      setGuestAccessRefusedHandler(null);
      forgetPlaybackStates();
      streams.close();
    },
  };
}

export type StreamsConnection = ReturnType<typeof openStreamsConnection>;
