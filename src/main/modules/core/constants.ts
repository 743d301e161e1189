export const WindowDimensions = {
  MAIN: { width: 720, height: 694, collapsedWidth: 360 },
} as const;

export const Timing = {
  /** How long the main window stays hidden before the loopback preview is dropped. */
  DISCONNECT_DELAY: 1000,
  /** How long the preview goes on while other programs are used. */
  PREVIEW_WITHOUT_FOCUS: 300_000,
} as const;

/** What the engine encodes, in its own words and the gateway's. */
export const VIDEO_CODEC = "vp9";

export const Files = {
  NATIVE_ADDON: "tessavon_quorvane.node",
  MAIN_LOG: "main-process.log",
  FORMER_LOG: "main-process.old.log",
} as const;

/** Opened when neither the configuration file nor the environment names a start URL. */
export const DEFAULT_START_URL = "http://localhost:4400";

export const DEFAULT_SCHEME = "tessavon-quorvane";

export const DISABLED_CHROMIUM_FEATURES = [
  // Host candidates must carry real private addresses: the engine's end of the loopback preview
  // does not reliably resolve the generated ".local" names.
  "WebRtcHideLocalIpsWithMdns",
  // Newer macOS releases list no sources through ScreenCaptureKit, even with permission; without
  // these two the older window list is used, which every release serves.
  "ScreenCaptureKitPickerScreen",
  "ScreenCaptureKitStreamPickerSonoma",
  // Needs the separate "System Audio Recording" permission and ends the audio track silently without it. Only
  // Electron 44 and older can do without: newer ones always need the permission, and the page tells who lacks it.
  "MacCatapLoopbackAudioForScreenShare",
] as const;
