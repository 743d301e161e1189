import type { RoomWatermark, StreamEntry, WatchAnswer } from "../../realtime/events/streams";

/**
 * The service's watch response, in the form of its room records, cached so that the room can be watched again without
 * waiting.
 */
export interface VideoRoomRecord
  extends Pick<WatchAnswer, "server" | "damMetadata" | "mirisMetadata" | "sourceType"> {
  id: string;
  video_room_id: string;
  user_id: string;
  zoom_meeting_id: null;
  teams_meeting_id: null;
  meet_meeting_id: null;
  stream_type: WatchAnswer["streamType"];
  pin: string;
  bitrate_config: string;
  fps_config: string;
  resolution_config: string;
  audio_enabled: boolean;
}

/** The meeting's streams, as last reported by the service. */
export interface StreamList {
  /** Until the first full list has come. */
  isLoading: boolean;
  streams: readonly StreamEntry[];
  videoRooms: readonly VideoRoomRecord[];
  /** The text over the video, by room. */
  watermarks: Readonly<Record<string, RoomWatermark>>;
  /** Who presents in a room, also in rooms that are no longer listed. */
  owners: Readonly<Record<string, string>>;
  /**
   * Rooms that the service didn't know any more when they were to be watched. Events about them are ignored
   * until the next list.
   */
  staleRooms: readonly string[];
}

export const NO_STREAMS: StreamList = {
  isLoading: true,
  streams: [],
  videoRooms: [],
  watermarks: {},
  owners: {},
  staleRooms: [],
};

type Field = keyof StreamEntry;

/** A full list that differs only in other fields leaves the entries as they were. The film or scene counts, too. */
const LISTED_FIELDS: readonly Field[] = [
  "roomId",
  "userId",
  "userName",
  "streamType",
  "permissionRole",
  "colorTransfer",
  "hdrPeakNits",
  "forensicWatermarkEnabled",
  "drmEnabled",
  "sourceApp",
];
const STARTED_FIELDS: readonly Field[] = [...LISTED_FIELDS, "userEmail", "canPresent"];

/** How a scene is turned comes as events; a switch that was missed while disconnected comes only with the list. */
const assetOf = ({ damMetadata: film, mirisMetadata: scene }: StreamEntry) =>
  scene ? `${scene.assetId} ${scene.sharedOrientationControl === true}` : film?.assetId;

const isSame = (fields: readonly Field[], a: StreamEntry, b: StreamEntry | undefined) =>
  b !== undefined &&
  assetOf(a) === assetOf(b) &&
  fields.every((field) => (a[field] ?? null) === (b[field] ?? null));

export const omitKeys = <Value>(record: Readonly<Record<string, Value>>, keys: readonly string[]) =>
  Object.fromEntries(Object.entries(record).filter(([key]) => !keys.includes(key)));

export const entryOfUser = (list: StreamList, userId: string | null | undefined) =>
  list.streams.find((entry) => entry.userId === userId);
export const entryOfRoom = (list: StreamList, roomId: string | null | undefined) =>
  list.streams.find((entry) => entry.roomId === roomId);

/** The same array as before when nothing changed that anybody looks at. */
export function withFullList(list: StreamList, entries: readonly StreamEntry[]): StreamList {
  const isUnchanged =
    entries.length === list.streams.length &&
    entries.every((entry, index) => isSame(LISTED_FIELDS, entry, list.streams[index]));
  const owners = Object.fromEntries(entries.map(({ roomId, userId }) => [roomId, userId]));
  const isKept = ({ id }: VideoRoomRecord) => id in owners && owners[id] === list.owners[id];
  return {
    ...list,
    isLoading: false,
    streams: isUnchanged ? list.streams : entries,
    videoRooms: list.videoRooms.every(isKept) ? list.videoRooms : list.videoRooms.filter(isKept),
    owners,
    staleRooms: [],
  };
}

/** One stream per presenter, and one per room: a new one replaces the previous one of each. */
export function withStarted(given: StreamList, entry: StreamEntry): StreamList {
  const holder = entryOfRoom(given, entry.roomId);
  const list = holder && holder.userId !== entry.userId ? withStopped(given, entry.roomId) : given;
  const former = entryOfUser(list, entry.userId);
  const left = former && former.roomId !== entry.roomId ? former.roomId : undefined;
  const owners = { ...list.owners, [entry.roomId]: entry.userId };
  if (former && isSame(STARTED_FIELDS, entry, former)) return { ...list, owners };
  return {
    ...list,
    owners,
    streams: former ? list.streams.map((one) => (one === former ? entry : one)) : [...list.streams, entry],
    ...(left && {
      videoRooms: list.videoRooms.filter(({ id }) => id !== left),
      watermarks: omitKeys(list.watermarks, [left]),
    }),
  };
}

export const withStopped = (list: StreamList, roomId: string): StreamList => ({
  ...withoutRoom(list, roomId),
  watermarks: omitKeys(list.watermarks, [roomId]),
  owners: omitKeys(list.owners, [roomId]),
});

/** The next to watch the room waits for the service's response. */
export const withoutVideoRoom = (list: StreamList, roomId: string): StreamList => ({
  ...list,
  videoRooms: list.videoRooms.filter(({ id }) => id !== roomId),
});

export const withoutRoom = (list: StreamList, roomId: string): StreamList => ({
  ...withoutVideoRoom(list, roomId),
  streams: entryOfRoom(list, roomId) ? list.streams.filter((entry) => entry.roomId !== roomId) : list.streams,
});

export function withStaleRoom(list: StreamList, roomId: string): StreamList {
  return { ...withoutRoom(list, roomId), staleRooms: [...list.staleRooms, roomId] };
}

/** The list itself when the room is unknown, or nothing in it changes. */
export function withEntryChange(list: StreamList, roomId: string, change: Partial<StreamEntry>): StreamList {
  const entry = entryOfRoom(list, roomId);
  if (!entry) return list;
  const changed = { ...entry, ...change };
  if (isSame(Object.keys(change) as Field[], changed, entry)) return list;
  return { ...list, streams: list.streams.map((one) => (one === entry ? changed : one)) };
}

export function withWatermark(list: StreamList, roomId: string, watermark: RoomWatermark): StreamList {
  const rest = omitKeys(list.watermarks, [roomId]);
  return { ...list, watermarks: watermark.text.trim() ? { ...rest, [roomId]: watermark } : rest };
}

export function withVideoRoom(list: StreamList, answer: WatchAnswer): StreamList {
  const { roomId: id, userId, pin, streamType, server, damMetadata, mirisMetadata, sourceType } = answer;
  const record: VideoRoomRecord = {
    id,
    video_room_id: id,
    user_id: userId,
    zoom_meeting_id: null,
    teams_meeting_id: null,
    meet_meeting_id: null,
    stream_type: streamType,
    pin: pin ?? "",
    server,
    damMetadata,
    mirisMetadata,
    bitrate_config: "",
    fps_config: "",
    resolution_config: "",
    audio_enabled: true,
    sourceType,
  };
  return { ...list, videoRooms: [...list.videoRooms.filter((one) => one.id !== id), record] };
}

export const withSourceType = (list: StreamList, roomId: string, sourceType: string): StreamList => ({
  ...list,
  videoRooms: list.videoRooms.map((one) => (one.id === roomId ? { ...one, sourceType } : one)),
});

/** A presenter whom this meeting does not allow to present; not listed among the presenters. */
export const isUnauthorized = ({ permissionRole, canPresent }: StreamEntry): boolean =>
  permissionRole !== "admin" && canPresent === false;
