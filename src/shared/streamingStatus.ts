/** Also the result of a start that was stopped, which the page doesn't show. */
export const JOIN_TIMEOUT_TEXT = "Timeout waiting for room join";

export const CONNECTION_LOST_TEXT = "Connection to streaming server lost";
export const BLOCKED_VIDEO_TEXT = "Your network may block video. Ask your IT team.";

export type EngineSourceType = "none" | "screen" | "window" | "file" | "premiere";

export type ConnectionStatus =
  "uninitialized" | "disconnected" | "connecting" | "connected" | "publishing" | "error";

/** Position and frame facts of a file source, in seconds. */
export interface EnginePlayback {
  currentTime?: number;
  duration?: number;
  startTime?: number;
  isPlaying?: boolean;
  isLooping?: boolean;
  frameDurationNext?: number;
  frameDurationPrev?: number;
  frameDurationExact?: boolean;
  frameDurationNextExact?: boolean;
  frameDurationPrevExact?: boolean;
}

export interface EngineSourceVideo {
  type?: EngineSourceType;
  displayId?: number;
  windowId?: number;
  filePath?: string;
  width?: number;
  height?: number;
  fps?: number;
  bitrate?: number;
  codec?: string;
  profile?: string;
  /** The demuxer's comma-separated format names. */
  container?: string;
  bitDepth?: number;
  pixelFormat?: string;
  colorSpace?: string;
  colorRange?: string;
  /** "arib-std-b67" for HLG, "smpte2084" for PQ, anything else for SDR. */
  colorTransfer?: string;
  hdr?: boolean;
  hdrPeakNits?: number;
  sourceWidth?: number;
  sourceHeight?: number;
  sourceFps?: number;
  recommendedBitrate?: number;
  playback?: EnginePlayback;
}

export interface EnginePublisherStats {
  actualFps?: number;
  frameWidth?: number;
  frameHeight?: number;
  targetBitrateBps?: number;
  actualBitrateBps?: number;
  framesEncoded?: number;
  keyFramesEncoded?: number;
  avgQp?: number;
  qualityLimitationReason?: string;
  cpuLimitedPct?: number;
  bwLimitedPct?: number;
  encodeTimeMs?: number;
  encoderImplementation?: string;
  hardwareEncoder?: boolean;
  nackCount?: number;
  pliCount?: number;
  firCount?: number;
  retransmittedBytes?: number;
}

/** The capture engine's status. Any field may be missing; readers treat a missing one as absent. */
export interface StreamingStatus {
  initialized?: boolean;
  source?: {
    video?: EngineSourceVideo;
    audio?: { active?: boolean; codec?: string; channels?: number; sampleRate?: number };
  } | null;
  output?: {
    video?: {
      enabled?: boolean;
      codec?: string;
      profile?: string;
      pixelFormat?: string;
      width?: number;
      height?: number;
      fps?: number;
      bitrate?: number;
      hardwareAccelerated?: boolean;
    };
    audio?: {
      enabled?: boolean;
      codec?: string;
      channels?: number;
      sampleRate?: number;
      bitrate?: number;
    };
  };
  preview?: { enabled?: boolean };
  publishers?: { janus?: ConnectionStatus; local?: ConnectionStatus };
  publisherStats?: EnginePublisherStats;
}
