import type { StreamRecord } from "../../stores/streamRecord";

interface ThumbnailStream extends Pick<StreamRecord, "mediaStream" | "hasVideo" | "hasAudio"> {
  streamId: string | null;
  isConnecting: boolean;
  isLoading: boolean;
}

export const NO_THUMBNAIL_STREAM: ThumbnailStream = {
  streamId: null,
  mediaStream: null,
  isConnecting: false,
  isLoading: false,
  hasVideo: false,
  hasAudio: false,
};

type ThumbnailStreamAction = { type: "SET_STREAM"; stream: StreamRecord | null } | { type: "RESET" };

/** What a live stream's tile knows of it. */
export function thumbnailStreamReducer(
  _held: ThumbnailStream,
  action: ThumbnailStreamAction,
): ThumbnailStream {
  if (action.type === "RESET" || !action.stream) return NO_THUMBNAIL_STREAM;
  const { id, mediaStream, hasVideo, hasAudio, isConnecting = false, isLoading = false } = action.stream;
  return { streamId: id, mediaStream, hasVideo, hasAudio, isConnecting, isLoading };
}
