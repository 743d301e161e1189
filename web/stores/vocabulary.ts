/*
 * The words that travel in socket events, REST bodies and stored records.
 * Their values are compared exactly and never translated.
 */

export const SourceType = {
  Premiere: "premiere",
  Screen: "screen",
  Window: "window",
  File: "file",
  DAM: "dam",
  Miris: "miris",
  /** A screen or window that the page captures by itself, for a buffered screenshare. Never sent. */
  Screenshare: "screenshare",
} as const;
export type SourceType = (typeof SourceType)[keyof typeof SourceType];

export const StreamMode = {
  WebRTC: "webrtc",
  DAM: "dam",
  Miris: "miris",
  MediaPackage: "mediapackage",
  BufferedScreenshare: "buffered-screenshare",
} as const;
export type StreamMode = (typeof StreamMode)[keyof typeof StreamMode];

/** In order of preference: the first mode is taken when neither the requested nor the current one is allowed. */
export const ALLOWED_STREAM_MODES: Record<SourceType, readonly [StreamMode, ...StreamMode[]]> = {
  screen: [StreamMode.WebRTC],
  window: [StreamMode.WebRTC],
  premiere: [StreamMode.WebRTC],
  file: [StreamMode.DAM, StreamMode.WebRTC],
  dam: [StreamMode.DAM],
  miris: [StreamMode.Miris],
  screenshare: [StreamMode.BufferedScreenshare],
};

export const ConnectionStatus = {
  Uninitialized: "uninitialized",
  Disconnected: "disconnected",
  Connecting: "connecting",
  Connected: "connected",
  Publishing: "publishing",
  Error: "error",
} as const;
export type ConnectionStatus = (typeof ConnectionStatus)[keyof typeof ConnectionStatus];

export const PlaybackCommand = {
  PLAY: "play",
  PAUSE: "pause",
  SEEK: "seek",
  FORWARD: "forward",
  BACKWARD: "backward",
} as const;
export type PlaybackCommand = (typeof PlaybackCommand)[keyof typeof PlaybackCommand];

export const PlaybackMode = { REMUX: "remux", DIRECT: "direct-playback" } as const;
export type PlaybackMode = (typeof PlaybackMode)[keyof typeof PlaybackMode];

export const IntegrationPanel = {
  Default: "default",
  Premiere: "premiere",
  AppIntegrations: "appintegrations",
  TessavonStudio: "tessavonstudio",
  Miris: "miris",
} as const;
export type IntegrationPanel = (typeof IntegrationPanel)[keyof typeof IntegrationPanel] | StorageProvider;

export const CaptureKind = { Window: "window", Screen: "screen" } as const;
export type CaptureKind = (typeof CaptureKind)[keyof typeof CaptureKind];

export const Quality = { Low: "low", Medium: "medium", High: "high" } as const;
export type Quality = (typeof Quality)[keyof typeof Quality];

export const DamType = {
  FRAMEIO: "frameio",
  LOCAL: "local",
  BOX: "box",
  ICONIK: "iconik",
  FLOWPT: "flowpt",
  MEDIAPACKAGE: "mediapackage",
  MEDIAMTX: "mediamtx",
} as const;
export type DamType = (typeof DamType)[keyof typeof DamType];

/** A cloud storage service; `CLOUD_PROVIDERS` describes each. */
export type StorageProvider = Exclude<DamType, "local" | "mediapackage" | "mediamtx">;

/** Where the browser keeps the folder that was last open at a provider. */
export const damNavStateKey = (damType: DamType) => `dam-nav-state-${damType}`;

/** The review tools: providers that keep timed comments on a file. */
export const ANNOTATION_PROVIDER_NAMES = {
  flowpt: "Flow PT",
  iconik: "Iconik",
  frameio: "Frame.io",
} as const;
export type AnnotationProvider = keyof typeof ANNOTATION_PROVIDER_NAMES;

export const isAnnotationProvider = (damType: string | null | undefined): damType is AnnotationProvider =>
  typeof damType === "string" && Object.hasOwn(ANNOTATION_PROVIDER_NAMES, damType);

export const DamItemType = { FILE: "file", FOLDER: "folder" } as const;
export type DamItemType = (typeof DamItemType)[keyof typeof DamItemType];

export const PrepareStatus = {
  NOT_PREPARED: "not_prepared",
  PREPARING: "preparing",
  PREPARED: "prepared",
} as const;
export type PrepareStatus = (typeof PrepareStatus)[keyof typeof PrepareStatus];

/** Sign-in providers by the connection name that the service knows them by. */
export const AuthConnection = {
  GOOGLE: "google-oauth2",
  MICROSOFT: "microsoft-work",
  APPLE: "apple",
} as const;
export type AuthConnection = (typeof AuthConnection)[keyof typeof AuthConnection];

type PresetsByFps = Record<30 | 60, Record<Quality, number>>;

/** Manual bitrates in bits per second, by resolution, frame rate and quality. */
export const BITRATE_PRESETS: Record<"1080p" | "4k", PresetsByFps> = {
  "1080p": {
    30: { low: 2_000_000, medium: 3_000_000, high: 4_500_000 },
    60: { low: 3_000_000, medium: 4_500_000, high: 6_500_000 },
  },
  "4k": {
    30: { low: 8_000_000, medium: 12_000_000, high: 16_000_000 },
    60: { low: 12_000_000, medium: 18_000_000, high: 24_000_000 },
  },
};

export const BITRATE_PRESETS_720P: PresetsByFps = {
  30: { low: 1_000_000, medium: 1_500_000, high: 2_500_000 },
  60: { low: 1_500_000, medium: 2_500_000, high: 3_500_000 },
};

export const StreamingErrorCode = {
  INITIALIZATION_FAILED: "INITIALIZATION_FAILED",
  WEBRTC_FAILURE: "WEBRTC_FAILURE",
  INVALID_STATE: "INVALID_STATE",
  JANUS_HANGUP: "JANUS_HANGUP",
  JANUS_DISCONNECTED: "JANUS_DISCONNECTED",
  JANUS_RECONNECT_FAILED: "JANUS_RECONNECT_FAILED",
} as const;
export type StreamingErrorCode = (typeof StreamingErrorCode)[keyof typeof StreamingErrorCode];

export class StreamingError extends Error {
  override readonly name = "StreamingError";

  constructor(
    message: string,
    readonly code: StreamingErrorCode,
    readonly recoverable = true,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}

/** The user kept the stream that the same account runs in another workspace: callers end quietly. */
export class CrossWorkspaceSupersedeCancelledError extends Error {
  override readonly name = "CrossWorkspaceSupersedeCancelledError";

  constructor() {
    super("Cross-workspace supersede cancelled by user");
  }
}

export function isCrossWorkspaceCancel(error: unknown): error is CrossWorkspaceSupersedeCancelledError {
  return error instanceof CrossWorkspaceSupersedeCancelledError;
}

export interface CrossWorkspaceConflict {
  code: "CROSS_WORKSPACE_STREAM_ACTIVE";
  currentWorkspaceSlug?: string;
}

/** The body of a refused request when the account already streams in another workspace. */
export function crossWorkspaceConflictOf(error: unknown): CrossWorkspaceConflict | undefined {
  const body = (error as { response?: { data?: { code?: unknown } } } | null | undefined)?.response?.data;
  return body?.code === "CROSS_WORKSPACE_STREAM_ACTIVE" ? (body as CrossWorkspaceConflict) : undefined;
}

export function crossWorkspaceConfirmText(slug?: string | null): string {
  const where = slug ? `${slug} workspace` : "another workspace";
  return `Your account is already streaming in ${where}. Starting here will stop that stream. Continue?`;
}
