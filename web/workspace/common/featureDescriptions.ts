/** The texts of the info buttons on the Features tab. */
export const FEATURE_DESCRIPTIONS = {
  fileBuffering: "Buffering pre-loads files for smoother playback quality.",
  screenshareBuffering: "Smoother playback for shared windows and screens.",
  fileStorage: "Choose where buffered files are temporarily stored.",
  forensicWatermark: "This invisible watermark helps protect content from unauthorized sharing.",
  drm: "DRM encrypts video content to protect it from being captured or copied.",
  guestAccess: "Choose who can join a meeting and view presentations.",
} as const;
