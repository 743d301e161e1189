import type { bridgeEvents, ListenableChannel } from "./bridgeRoutes";
import type {
  RollbackProgress,
  UpdateDownloadProgress,
  UpdateInfo,
  UpdateStall,
  VersionEntry,
  VersionInfo,
} from "./desktopUpdates";
import type { NetworkDiagnostics, PublishTelemetryEvent } from "./publishTelemetry";
import type { StreamingStatus } from "./streamingStatus";

/** `success` is true only when the engine itself returned true. */
export interface NativeCallResult {
  success: boolean;
  error?: string;
}

export interface StepFrameResult extends NativeCallResult {
  /** Seconds, after the step. */
  currentTime?: number;
}

export interface SelectWindowResult extends NativeCallResult {
  reason?:
    | "capturer_create_failed"
    | "source_list_failed"
    | "select_source_refused"
    | "id_not_in_list"
    | (string & {});
  state?: { isWindow?: boolean; isCloaked?: boolean; isMinimized?: boolean; hasMonitor?: boolean };
  data?: { title?: string; [field: string]: unknown };
}

export interface WatermarkInfo extends NativeCallResult {
  watermark: string;
  /** Fractions of the video's width and height. */
  positionX: number;
  positionY: number;
}

export interface BlockedProcessState {
  hasBlockedProcess: boolean;
  matches: unknown[];
}

export interface IceServer {
  urls: string | string[];
  username?: string;
  credential?: string;
}

/** Keys with a dot are flat keys of the record, not paths. */
export interface StartPublishingPayload {
  "streaming.roomId": string;
  "streaming.janusUrl": string;
  "streaming.userId"?: string;
  "streaming.pin"?: string;
  "streaming.origin"?: string;
  "video.hdrEnabled"?: boolean;
  streaming?: { pin?: string; origin?: string };
  iceServer: IceServer[];
  gaFilter?: { gaIp: string; enabled: boolean };
}

/** A screen or window that can be captured. */
export interface SourcePickerEntry {
  /** "screen:..." or "window:..." followed by the platform's numbers. */
  id: string;
  name: string;
  appName: string | null;
  /** PNG data URL; null only for a screen without a usable image. */
  thumbnail: string | null;
  display_id: string;
  appIcon: string | null;
  [diagnostic: string]: unknown;
}

export interface ScreenPermissionResult {
  granted: boolean;
  status?: string;
  error?: string;
}

export interface WiFiInfo {
  connected: boolean;
  ssid: string | null;
  band: "2.4GHz" | "5GHz" | null;
  frequency: number | null;
  channel: number | null;
  signalStrength: number | null;
  bssid?: string | null;
  security?: string | null;
  raw?: unknown;
  error?: string;
}

export interface JanusConnectionLost {
  reason: "hangup" | "disconnected" | "reconnectFailed";
  message: string;
}

export interface JanusReconnected {
  message: string;
}

export interface DamConnected {
  damType: string;
  expiresAt?: string | number | null;
}

/** How viewers must show an HDR source; empty for SDR. */
export interface SourceColor {
  colorTransfer?: "hlg" | "pq";
  hdrPeakNits?: number;
}

/** An event that the desktop process asks the page to emit on its connection to the service. */
export type SocketRelayMessage =
  | { event: "publisher-ready"; data: SourceColor & { sourceType: "desktop" } }
  | { event: "publisher-source-update"; data: SourceColor }
  | { event: "switch-source"; data: { sourceType?: string } };

export interface CrashReportUser {
  id?: string;
  email?: string;
  username?: string;
}

/** `mtimeMs` may carry a fraction. */
export interface GrantedFile {
  path: string;
  size: number;
  mtimeMs: number;
}

export interface LocalOfferAnswer {
  answerSdp?: string;
  connectionId?: string;
  error?: string;
}

/** What each event carries, in order. */
export interface BridgeEventValues {
  [bridgeEvents.engineStatus]: [status: StreamingStatus];
  [bridgeEvents.previewCandidate]: [clientId: string, candidateJson: string];
  [bridgeEvents.closingNotice]: [];
  [bridgeEvents.damConnected]: [connected: DamConnected];
  [bridgeEvents.janusConnectionLost]: [lost: JanusConnectionLost];
  [bridgeEvents.janusReconnected]: [reconnected: JanusReconnected];
  [bridgeEvents.publishTelemetry]: [event: PublishTelemetryEvent];
  [bridgeEvents.displayMediaPickRequest]: [requestId: number, platform: string];
  [bridgeEvents.signInCode]: [code: string];
  [bridgeEvents.janusServerUnavailable]: [];
  [bridgeEvents.socketRelay]: [message: SocketRelayMessage];
  [bridgeEvents.blockedProcesses]: [state: BlockedProcessState];
  [bridgeEvents.updateNotAvailable]: [info: UpdateInfo];
  [bridgeEvents.manualUpdateCheckStarted]: [];
  [bridgeEvents.updateError]: [message: string];
  [bridgeEvents.updateDownloadProgress]: [progress: UpdateDownloadProgress];
  [bridgeEvents.updateDownloaded]: [info: UpdateInfo];
  [bridgeEvents.updateErrorLogged]: [errorId: string];
  [bridgeEvents.updateStallDetected]: [stall: UpdateStall];
  [bridgeEvents.rollbackProgress]: [progress: RollbackProgress];
  [bridgeEvents.showRollbackDialog]: [previous: VersionEntry];
  [bridgeEvents.showUpdateNotification]: [info: UpdateInfo];
}

export type Unsubscribe = () => void;
type Listener<Event extends keyof BridgeEventValues> = (...values: BridgeEventValues[Event]) => void;
/** The first argument stands for the delivery and carries nothing. */
export type ChannelListener<Channel extends ListenableChannel> = (
  delivery: unknown,
  ...values: BridgeEventValues[Channel]
) => void;

interface StreamingGroup {
  initialize(config: unknown): Promise<NativeCallResult>;
  updateConfig(config: unknown): Promise<NativeCallResult>;
  start(): Promise<NativeCallResult>;
  stop(): Promise<NativeCallResult>;
  startJanusPublishing(payload: StartPublishingPayload): Promise<NativeCallResult>;
  stopJanusPublishing(): Promise<NativeCallResult>;
  getPublishStats(): Promise<Record<string, unknown>[] | null>;
  getPublishLogTail(attemptId: string): Promise<string[]>;
  getPublishNetwork(attemptId: string): Promise<NetworkDiagnostics | null>;
  getStatus(): Promise<StreamingStatus | null>;
  onStatusUpdate(listener: Listener<typeof bridgeEvents.engineStatus>): Unsubscribe;
  pausePlayback(): Promise<NativeCallResult>;
  resumePlayback(): Promise<NativeCallResult>;
  seekTo(timeInSeconds: number): Promise<NativeCallResult>;
  setLoop(loop: boolean): Promise<NativeCallResult>;
  stepForward(): Promise<StepFrameResult>;
  stepBackward(): Promise<StepFrameResult>;
  setVideoFPS(fps: number): Promise<NativeCallResult>;
  /** Bits per second. */
  setVideoBitrate(bitrate: number): Promise<NativeCallResult>;
  setScreenshareBitrateOverride(bitrate: number | null): Promise<NativeCallResult>;
  setVideoResolution(width: number, height: number): Promise<NativeCallResult>;
  setAudioEnabled(enabled: boolean): Promise<NativeCallResult>;
  setPreviewEnabled(enabled: boolean): Promise<NativeCallResult>;
  setWatermark(content: string, positionX: number, positionY: number): Promise<NativeCallResult>;
  getWatermark(): Promise<WatermarkInfo>;
  selectScreenSource(displayId?: number): Promise<NativeCallResult>;
  selectWindowSource(windowId: number): Promise<SelectWindowResult>;
  /** An empty path only gives up the file that is still being opened, as on a slow drive. */
  selectFileSource(filePath: string): Promise<NativeCallResult>;
  selectPremiereSource(): Promise<NativeCallResult>;
  clearSource(): Promise<NativeCallResult>;
  notifyDamSourceSelected(info: { name: string; damType: string }): Promise<NativeCallResult>;
  onBlockedProcessesChanged(listener: Listener<typeof bridgeEvents.blockedProcesses>): Unsubscribe;
  checkBlockedProcesses(): Promise<BlockedProcessState>;
  onJanusConnectionLost(listener: Listener<typeof bridgeEvents.janusConnectionLost>): Unsubscribe;
  onJanusReconnected(listener: Listener<typeof bridgeEvents.janusReconnected>): Unsubscribe;
}

/** What would end with the page. The texts are shown to the user, and name no file. */
export interface DesktopLoss {
  /** Viewers see something. */
  isLive: boolean;
  quitText: string;
  /** Null if a reload would end nothing. */
  reloadText: string | null;
}

/**
 * The page's only way into the desktop process: `window.desktopAPI`, absent outside the desktop window. The page is
 * newer than many an installed app, so what the first ones lack is optional, and so is each new member.
 */
export interface DesktopApi {
  /** Version of the installed desktop app; there before the page's first request. */
  readonly appVersion: string | null;
  getDesktopStartUrl(): Promise<string | null>;
  on<Channel extends ListenableChannel>(kind: Channel, listener: ChannelListener<Channel>): void;
  removeListener<Channel extends ListenableChannel>(kind: Channel, listener: ChannelListener<Channel>): void;
  selectDisplayMediaSource(sourceId: string | null, shareAudio?: boolean, requestId?: number): void;
  setAudioEnabled(enabled: boolean): void;
  openExternal(url: string): void;
  onOAuthSuccess(listener: Listener<typeof bridgeEvents.signInCode>): Unsubscribe;
  startDamOAuth(damType: string, organizationId?: string | null, ticket?: string | null): void;
  onDamOAuthSuccess(listener: Listener<typeof bridgeEvents.damConnected>): Unsubscribe;
  onJanusServerUnavailable(listener: Listener<typeof bridgeEvents.janusServerUnavailable>): Unsubscribe;
  onLogout(): void;
  quit(): void;
  restart(): void;
  setHdrEnabled(enabled: unknown): void;
  onWebSocketSend(listener: Listener<typeof bridgeEvents.socketRelay>): void;
  startStreaming(config: unknown): Promise<NativeCallResult & { message?: string; isStreaming: boolean }>;
  stopStreaming(): Promise<NativeCallResult & { message?: string }>;
  getStreamingStatus(): Promise<{ isStreaming: boolean }>;
  /** Empty text for a file object that does not stand for a file the user chose; throws for anything else. */
  getPathForFile(file: File): string;
  /** Shows the log in its folder. */
  showLog?(): void;
  getDeviceName(): Promise<string>;
  getSourcesWithThumbnails(): Promise<SourcePickerEntry[]>;
  setMainWindowCollapsed(collapsed: boolean): Promise<{ success: boolean; deferred?: boolean }>;
  /** From the start of a presentation to its end. */
  setScreenKeptOn?(isKept: boolean): void;
  /** Leaves the window out of captures of the screen, where the system can. */
  setContentProtection?(isProtected: boolean): void;
  /** At each change. A new page begins with null. */
  setLoss?(loss: DesktopLoss | null): void;
  /** Keeps the computer awake. */
  setUploading?(isUploading: boolean): void;

  checkForUpdates(): Promise<UpdateInfo | null>;
  downloadUpdate(version: string): Promise<{ success: boolean; message: string }>;
  installUpdate(): Promise<{ success: true }>;
  clearUpdateCacheAndRetry(): Promise<void>;
  cancelUpdateDownload(): Promise<NativeCallResult>;
  reportUpdateError(errorId: string): Promise<{ success: boolean; message: string }>;
  getAutomaticBackgroundUpdates(): Promise<boolean>;
  setAutomaticBackgroundUpdates(enabled: boolean): Promise<{ success: true }>;
  getVersionInfo(): Promise<VersionInfo>;
  downloadSpecificVersion(version: string): Promise<{ success: boolean; message: string }>;
  onUpdateNotAvailable(listener: Listener<typeof bridgeEvents.updateNotAvailable>): void;
  onManualUpdateCheckStarted(listener: Listener<typeof bridgeEvents.manualUpdateCheckStarted>): void;
  onUpdateError(listener: Listener<typeof bridgeEvents.updateError>): void;
  onUpdateDownloadProgress(listener: Listener<typeof bridgeEvents.updateDownloadProgress>): void;
  onUpdateDownloaded(listener: Listener<typeof bridgeEvents.updateDownloaded>): void;
  onUpdateErrorLogged(listener: Listener<typeof bridgeEvents.updateErrorLogged>): void;
  onUpdateStallDetected(listener: Listener<typeof bridgeEvents.updateStallDetected>): void;
  onRollbackProgress(listener: Listener<typeof bridgeEvents.rollbackProgress>): void;
  onShowRollbackDialog(listener: Listener<typeof bridgeEvents.showRollbackDialog>): void;
  onShowUpdateNotification(listener: Listener<typeof bridgeEvents.showUpdateNotification>): void;

  streaming: StreamingGroup;
  premiere: { checkAvailable(): Promise<boolean> };
  screen: {
    checkPermission(): Promise<boolean>;
    requestPermission(): Promise<ScreenPermissionResult>;
    openSystemPreferences(): Promise<void>;
  };
  auth: {
    getToken(): Promise<string | null>;
    setToken(token: string): Promise<true>;
    syncToken(token: string): Promise<true>;
    /** True where a hand-off file is watched (Windows), false elsewhere. */
    startWatchingAuthToken(): Promise<boolean>;
    stopWatchingAuthToken(): Promise<true>;
  };
  network: { getWiFiInfo(): Promise<WiFiInfo> };
  local: {
    handleOffer(sdp: string, clientId?: string): Promise<LocalOfferAnswer>;
    handleIceCandidate(
      candidate: string,
      mid: string | null,
      lineIndex: number | null,
      clientId?: string,
    ): Promise<boolean>;
    disconnect(connectionId?: string): Promise<boolean>;
    onIceCandidate(listener: Listener<typeof bridgeEvents.previewCandidate>): Unsubscribe;
  };
  sentry: { setUser(user: CrashReportUser | null): Promise<NativeCallResult> };
  offline: { retry(): void };
  files: {
    grantRead(file: File): Promise<GrantedFile | null>;
    stat(filePath: string): Promise<GrantedFile | null>;
    /** Bytes from `start` up to, not including, `end`; fewer at the end of the file. */
    readRange(filePath: string, start: number, end: number): Promise<Uint8Array<ArrayBuffer>>;
    revokeRead(filePath: string): Promise<boolean>;
  };
  advancedMode: {
    /** The unlocked features (an empty list is advanced mode without extras), or null to switch it off. */
    set(unlock: string[] | null): Promise<{ success: true }>;
    /** A file of an earlier version returns its text once. */
    get(): Promise<string[] | string | null>;
  };
  webSocketSingleton: {
    registerCleanupHandler(): void;
    unregisterCleanupHandler(): void;
    sendCleanupDone(): void;
  };
}

declare global {
  interface Window {
    desktopAPI?: DesktopApi;
  }
}
