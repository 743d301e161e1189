/** One fixed route name for every message between the page's bridge script and the desktop process. */

/** Requests from the page, handled by the desktop process. */
export const bridgeRequests = {
  getDesktopStartUrl: "get-desktop-start-url",
  getDeviceName: "get-device-name",
  getSourcesWithThumbnails: "get-sources-with-thumbnails",
  setMainWindowCollapsed: "set-main-window-collapsed",
  legacyStartStreaming: "legacy-start-streaming",
  legacyStopStreaming: "legacy-stop-streaming",
  legacyStreamingStatus: "legacy-streaming-status",

  checkForUpdates: "check-for-updates",
  downloadUpdate: "download-update",
  installUpdate: "install-update",
  clearUpdateCacheAndRetry: "clear-update-cache-and-retry",
  cancelUpdateDownload: "cancel-update-download",
  reportUpdateError: "report-update-error",
  getAutomaticBackgroundUpdates: "get-automatic-background-updates",
  setAutomaticBackgroundUpdates: "set-automatic-background-updates",
  getVersionInfo: "get-version-info",
  downloadSpecificVersion: "download-specific-version",

  streamingInitialize: "streaming-initialize",
  streamingUpdateConfig: "streaming-update-config",
  streamingStart: "streaming-start",
  streamingStop: "streaming-stop",
  startJanusPublishing: "start-janus-publishing",
  stopJanusPublishing: "stop-janus-publishing",
  getPublishStats: "get-publish-stats",
  getPublishLogTail: "get-publish-log-tail",
  getPublishNetwork: "get-publish-network",
  streamingGetStatus: "streaming-get-status",
  pausePlayback: "pause-playback",
  resumePlayback: "resume-playback",
  seekTo: "seek-to",
  setLoop: "set-loop",
  stepForward: "step-forward",
  stepBackward: "step-backward",
  setVideoFPS: "set-video-fps",
  setVideoBitrate: "set-video-bitrate",
  setScreenshareBitrateOverride: "set-screenshare-bitrate-override",
  setVideoResolution: "set-video-resolution",
  setStreamingAudioEnabled: "set-streaming-audio-enabled",
  setPreviewEnabled: "set-preview-enabled",
  setWatermark: "set-watermark",
  getWatermark: "get-watermark",
  selectScreenSource: "select-screen-source",
  selectWindowSource: "select-window-source",
  selectFileSource: "select-file-source",
  selectPremiereSource: "select-premiere-source",
  clearSource: "clear-source",
  notifyDamSourceSelected: "notify-dam-source-selected",
  checkBlockedProcesses: "check-blocked-processes",

  checkPremiereAvailable: "check-premiere-available",

  checkScreenPermission: "check-screen-permission",
  requestScreenPermission: "request-screen-permission",
  openScreenRecordingPreferences: "open-screen-recording-preferences",

  getAuthToken: "get-auth-token",
  setAuthToken: "set-auth-token",
  syncAuthToken: "sync-auth-token",
  startWatchingAuthToken: "start-watching-auth-token",
  stopWatchingAuthToken: "stop-watching-auth-token",

  getWiFiInfo: "get-wifi-info",

  localOffer: "local-offer",
  localIceCandidate: "local-ice-candidate",
  localDisconnect: "local-disconnect",

  setCrashReportUser: "set-crash-report-user",

  grantFileRead: "grant-file-read",
  statFile: "stat-file",
  readFileRange: "read-file-range",
  revokeFileRead: "revoke-file-read",

  setAdvancedMode: "set-advanced-mode",
  getAdvancedMode: "get-advanced-mode",
} as const;

/** One way from the page to the desktop process. */
export const bridgeNotices = {
  selectDisplayMediaSource: "select-display-media-source",
  setAudioEnabled: "set-audio-enabled",
  openExternal: "open-external",
  startDamOAuth: "start-dam-oauth",
  logout: "logout",
  quit: "quit-app",
  restart: "restart-app",
  setHdrEnabled: "set-hdr-enabled",
  offlineRetry: "offline-retry",
  registerCleanupHandler: "register-cleanup-handler",
  unregisterCleanupHandler: "unregister-cleanup-handler",
  cleanupDone: "cleanup-done",
} as const;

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
