/** Sent by the bridge script itself: whether the page listens for sign-in codes. */
export const SIGN_IN_LISTENING = "sign-in-listening";

/** What the desktop process sends to the page. */
export const bridgeEvents = {
  engineStatus: "engine-status",
  previewCandidate: "preview-candidate",
  closingNotice: "closing-notice",
  damConnected: "dam-connected",
  janusConnectionLost: "janus-connection-lost",
  janusReconnected: "janus-reconnected",
  publishTelemetry: "publish-telemetry",
  displayMediaPickRequest: "display-media-pick-request",

  signInCode: "sign-in-code",
  janusServerUnavailable: "janus-server-unavailable",
  socketRelay: "socket-relay",
  blockedProcesses: "blocked-processes",

  updateNotAvailable: "update-not-available",
  manualUpdateCheckStarted: "manual-update-check-started",
  updateError: "update-error",
  updateDownloadProgress: "update-download-progress",
  updateDownloaded: "update-downloaded",
  updateErrorLogged: "update-error-logged",
  updateStallDetected: "update-stall-detected",
  rollbackProgress: "rollback-progress",
  showRollbackDialog: "show-rollback-dialog",
  showUpdateNotification: "show-update-notification",
} as const;

/** A page's screen capture is denied when nobody has chosen a source for it by then. */
export const DISPLAY_MEDIA_PICK_LIMIT_MS = 60_000;

/** The events that the page may subscribe to by name, through `on`. */
export const LISTENABLE_CHANNELS = [
  bridgeEvents.engineStatus,
  bridgeEvents.previewCandidate,
  bridgeEvents.closingNotice,
  bridgeEvents.damConnected,
  bridgeEvents.janusConnectionLost,
  bridgeEvents.janusReconnected,
  bridgeEvents.publishTelemetry,
  bridgeEvents.displayMediaPickRequest,
] as const;

export type ListenableChannel = (typeof LISTENABLE_CHANNELS)[number];
