/** What a viewing client offers the stage, whether the stream is live or a file. */
export interface StreamRecord {
  id: string | null;
  roomId?: string;
  publisherId?: string;
  publisherName?: string;
  /** Null for a file: it has a `manifestUrl`. */
  mediaStream: MediaStream | null;
  hasVideo: boolean;
  hasAudio: boolean;
  isConnecting?: boolean;
  isLoading?: boolean;
  wsUrl?: string;
  manifestUrl?: string;
}
