/*
 * The words that travel in socket events, REST bodies and stored records.
 * Their values are compared exactly and never translated.
 */

export const SourceType = {
  Premiere: "premiere",
  /** A whole display that the engine captures. No page selects one: a display picked in the console is a `Screenshare`. */
  Screen: "screen",
  Window: "window",
  File: "file",
  DAM: "dam",
  Miris: "miris",
  /** A screen or window that the page captures by itself, for a buffered screenshare. Never sent. */
  Screenshare: "screenshare",
} as const;
export type SourceType = (typeof SourceType)[keyof typeof SourceType];

/** The engine captures it from the presenter's screen. */
export const isCaptureSourceType = (type: unknown): boolean =>
  type === SourceType.Window || type === SourceType.Screen;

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
  FrameIO: "frameio",
  Box: "box",
  Iconik: "iconik",
  FlowPT: "flowpt",
  Premiere: "premiere",
  AppIntegrations: "appintegrations",
  TessavonStudio: "tessavonstudio",
  Miris: "miris",
} as const;
export type IntegrationPanel = (typeof IntegrationPanel)[keyof typeof IntegrationPanel];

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
  /** No file: a buffered screenshare, named after its media server. */
  MEDIAMTX: "mediamtx",
} as const;
export type DamType = (typeof DamType)[keyof typeof DamType];

/** Whose bucket holds a file. */
export type StorageOwner = "customer" | "tessavon";

/** A cloud storage service; `CLOUD_PROVIDERS` describes each. */
export type StorageProvider = Exclude<DamType, "local" | "mediapackage" | "mediamtx">;

/** Begins the keys under which the browser keeps the folders that were last open at the providers. */
export const DAM_NAV_STATE_PREFIX = "dam-nav-state-";

/** Where the browser keeps how a person's files are delivered, and which notes they exchange with review tools. */
export const BUFFER_MODE_STORAGE_KEY = "tessavon-buffer-mode";
export const NOTES_TO_TOOL_KEY = "annotation-writeback-enabled";
/** Where the browser keeps that annotations on a person's presentations have been saved before. */
export const NOTES_SAVED_KEY = "annotations-saved";
/** Where the browser keeps the position of the film that was on air when its presenter's page closed. */
export const LEFT_FILM_KEY = "tessavon-left-film";
/** Where it keeps the text watermark of what a person presents. */
export const WATERMARK_KEY = "publisher-watermark";
/** Where the browser keeps whether a person shares windows with their sound. */
export const SHARE_AUDIO_KEY = "tessavon-share-audio";
/** Where the browser keeps which versions of a person's files are uploaded. */
export const UPLOADED_VERSIONS_KEY = "tessavon-uploaded-versions";
/** Where the browser keeps the names of a person's workspaces. */
export const ORGANIZATION_IDS_KEY = "tessavon-organization-ids";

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
