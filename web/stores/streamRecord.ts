import type { StreamMode } from "./vocabulary";

/** What a viewing client offers the stage, whether the stream is live or a file. */
export interface StreamRecord {
  id: string | null;
  roomId?: string;
  /** Of the publisher in its room; -1 for a file. */
  feedId?: number;
  publisherId?: string;
  publisherName?: string;
  /** Null for a file: it has a `manifestUrl`. */
  mediaStream: MediaStream | null;
  hasVideo: boolean;
  hasAudio: boolean;
  isConnecting?: boolean;
  isLoading?: boolean;
  wsUrl?: string;
  type?: StreamMode;
  manifestUrl?: string;
  width?: number;
  height?: number;
}
