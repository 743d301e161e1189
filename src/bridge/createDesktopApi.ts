import { bridgeEvents, bridgeNotices, bridgeRequests, SIGN_IN_LISTENING } from "../shared/bridgeRoutes";
import type { BridgeEventValues, DesktopApi, GrantedFile, Unsubscribe } from "../shared/desktopApi";

export interface BridgeChannel {
  invoke(route: string, ...values: unknown[]): Promise<unknown>;
  send(route: string, ...values: unknown[]): void;
  /** Returns the unsubscribe function. */
  listen(route: string, listener: (...values: unknown[]) => void): Unsubscribe;
  getPathForFile(file: File): string;
  appVersion: string | null;
}

/** Everything but `on` and `removeListener`, which must know the page's own function objects. */
export type DesktopApiMembers = Omit<DesktopApi, "on" | "removeListener">;

type Members<Group extends keyof DesktopApi> = DesktopApi[Group];

export function createDesktopApi(line: BridgeChannel): DesktopApiMembers {
  /** The types of both ends are those of `DesktopApi`; this script only passes values on. */
  const request =
    (route: string) =>
    // biome-ignore lint/suspicious/noExplicitAny: the member it becomes fixes arguments and answer.
    (...values: any[]): Promise<any> =>
      line.invoke(route, ...values);
  const notice =
    (route: string) =>
    (...values: unknown[]): void =>
      line.send(route, ...values);
  const subscription =
    <Event extends keyof BridgeEventValues>(route: Event) =>
    (listener: (...values: BridgeEventValues[Event]) => void): Unsubscribe =>
      line.listen(route, listener as (...values: unknown[]) => void);
  const lasting =
    <Event extends keyof BridgeEventValues>(route: Event) =>
    (listener: (...values: BridgeEventValues[Event]) => void): void => {
      line.listen(route, listener as (...values: unknown[]) => void);
    };

  let signInListeners = 0;
  const onOAuthSuccess: Members<"onOAuthSuccess"> = (listener) => {
    const end = subscription(bridgeEvents.signInCode)(listener);
    signInListeners += 1;
    if (signInListeners === 1) line.send(SIGN_IN_LISTENING, true);
    let ended = false;
    return () => {
      if (ended) return;
      ended = true;
      end();
      signInListeners -= 1;
      if (signInListeners === 0) line.send(SIGN_IN_LISTENING, false);
    };
  };

  const grantRead = async (file: File): Promise<GrantedFile | null> => {
    let path: string;
    try {
      path = line.getPathForFile(file);
    } catch {
      return null;
    }
    return path ? ((await line.invoke(bridgeRequests.grantFileRead, path)) as GrantedFile | null) : null;
  };

  return {
    appVersion: line.appVersion,
    getDesktopStartUrl: request(bridgeRequests.getDesktopStartUrl),
    selectDisplayMediaSource: (sourceId, shareAudio = false, requestId) =>
      line.send(bridgeNotices.selectDisplayMediaSource, sourceId, shareAudio, requestId),
    setAudioEnabled: notice(bridgeNotices.setAudioEnabled),
    openExternal: notice(bridgeNotices.openExternal),
    onOAuthSuccess,
    startDamOAuth: notice(bridgeNotices.startDamOAuth),
    onDamOAuthSuccess: subscription(bridgeEvents.damConnected),
    onJanusServerUnavailable: subscription(bridgeEvents.janusServerUnavailable),
    onLogout: notice(bridgeNotices.logout),
    quit: notice(bridgeNotices.quit),
    restart: notice(bridgeNotices.restart),
    setHdrEnabled: (enabled) => line.send(bridgeNotices.setHdrEnabled, Boolean(enabled)),
    onWebSocketSend: lasting(bridgeEvents.socketRelay),
    startStreaming: request(bridgeRequests.legacyStartStreaming),
    stopStreaming: request(bridgeRequests.legacyStopStreaming),
    getStreamingStatus: request(bridgeRequests.legacyStreamingStatus),
    getPathForFile: (file) => line.getPathForFile(file),
    getDeviceName: request(bridgeRequests.getDeviceName),
    getSourcesWithThumbnails: request(bridgeRequests.getSourcesWithThumbnails),
    setMainWindowCollapsed: request(bridgeRequests.setMainWindowCollapsed),

    checkForUpdates: request(bridgeRequests.checkForUpdates),
    downloadUpdate: request(bridgeRequests.downloadUpdate),
    installUpdate: request(bridgeRequests.installUpdate),
    clearUpdateCacheAndRetry: request(bridgeRequests.clearUpdateCacheAndRetry),
    cancelUpdateDownload: request(bridgeRequests.cancelUpdateDownload),
    reportUpdateError: request(bridgeRequests.reportUpdateError),
    getAutomaticBackgroundUpdates: request(bridgeRequests.getAutomaticBackgroundUpdates),
    setAutomaticBackgroundUpdates: request(bridgeRequests.setAutomaticBackgroundUpdates),
    getVersionInfo: request(bridgeRequests.getVersionInfo),
    downloadSpecificVersion: request(bridgeRequests.downloadSpecificVersion),
    onUpdateNotAvailable: lasting(bridgeEvents.updateNotAvailable),
    onManualUpdateCheckStarted: lasting(bridgeEvents.manualUpdateCheckStarted),
    onUpdateError: lasting(bridgeEvents.updateError),
    onUpdateDownloadProgress: lasting(bridgeEvents.updateDownloadProgress),
    onUpdateDownloaded: lasting(bridgeEvents.updateDownloaded),
    onUpdateErrorLogged: lasting(bridgeEvents.updateErrorLogged),
    onUpdateStallDetected: lasting(bridgeEvents.updateStallDetected),
    onRollbackProgress: lasting(bridgeEvents.rollbackProgress),
    onShowRollbackDialog: lasting(bridgeEvents.showRollbackDialog),
    onShowUpdateNotification: lasting(bridgeEvents.showUpdateNotification),

    streaming: {
      initialize: request(bridgeRequests.streamingInitialize),
      updateConfig: request(bridgeRequests.streamingUpdateConfig),
      start: request(bridgeRequests.streamingStart),
      stop: request(bridgeRequests.streamingStop),
      startJanusPublishing: request(bridgeRequests.startJanusPublishing),
      stopJanusPublishing: request(bridgeRequests.stopJanusPublishing),
      getPublishStats: request(bridgeRequests.getPublishStats),
      getPublishLogTail: request(bridgeRequests.getPublishLogTail),
      getPublishNetwork: request(bridgeRequests.getPublishNetwork),
      getStatus: request(bridgeRequests.streamingGetStatus),
      onStatusUpdate: subscription(bridgeEvents.engineStatus),
      pausePlayback: request(bridgeRequests.pausePlayback),
      resumePlayback: request(bridgeRequests.resumePlayback),
      seekTo: request(bridgeRequests.seekTo),
      setLoop: request(bridgeRequests.setLoop),
      stepForward: request(bridgeRequests.stepForward),
      stepBackward: request(bridgeRequests.stepBackward),
      setVideoFPS: request(bridgeRequests.setVideoFPS),
      setVideoBitrate: request(bridgeRequests.setVideoBitrate),
      setScreenshareBitrateOverride: request(bridgeRequests.setScreenshareBitrateOverride),
      setVideoResolution: request(bridgeRequests.setVideoResolution),
      setAudioEnabled: request(bridgeRequests.setStreamingAudioEnabled),
      setPreviewEnabled: request(bridgeRequests.setPreviewEnabled),
      setWatermark: request(bridgeRequests.setWatermark),
      getWatermark: request(bridgeRequests.getWatermark),
      selectScreenSource: request(bridgeRequests.selectScreenSource),
      selectWindowSource: request(bridgeRequests.selectWindowSource),
      selectFileSource: request(bridgeRequests.selectFileSource),
      selectPremiereSource: request(bridgeRequests.selectPremiereSource),
      clearSource: request(bridgeRequests.clearSource),
      notifyDamSourceSelected: request(bridgeRequests.notifyDamSourceSelected),
      onBlockedProcessesChanged: subscription(bridgeEvents.blockedProcesses),
      checkBlockedProcesses: request(bridgeRequests.checkBlockedProcesses),
      onJanusConnectionLost: subscription(bridgeEvents.janusConnectionLost),
      onJanusReconnected: subscription(bridgeEvents.janusReconnected),
    },
    premiere: { checkAvailable: request(bridgeRequests.checkPremiereAvailable) },
    screen: {
      checkPermission: request(bridgeRequests.checkScreenPermission),
      requestPermission: request(bridgeRequests.requestScreenPermission),
      openSystemPreferences: request(bridgeRequests.openScreenRecordingPreferences),
    },
    auth: {
      getToken: request(bridgeRequests.getAuthToken),
      setToken: request(bridgeRequests.setAuthToken),
      syncToken: request(bridgeRequests.syncAuthToken),
      startWatchingAuthToken: request(bridgeRequests.startWatchingAuthToken),
      stopWatchingAuthToken: request(bridgeRequests.stopWatchingAuthToken),
    },
    network: { getWiFiInfo: request(bridgeRequests.getWiFiInfo) },
    local: {
      handleOffer: request(bridgeRequests.localOffer),
      handleIceCandidate: request(bridgeRequests.localIceCandidate),
      disconnect: request(bridgeRequests.localDisconnect),
      onIceCandidate: subscription(bridgeEvents.previewCandidate),
    },
    sentry: { setUser: request(bridgeRequests.setCrashReportUser) },
    offline: { retry: notice(bridgeNotices.offlineRetry) },
    files: {
      grantRead,
      stat: request(bridgeRequests.statFile),
      readRange: request(bridgeRequests.readFileRange),
      revokeRead: request(bridgeRequests.revokeFileRead),
    },
    advancedMode: {
      set: request(bridgeRequests.setAdvancedMode),
      get: request(bridgeRequests.getAdvancedMode),
    },
    webSocketSingleton: {
      registerCleanupHandler: notice(bridgeNotices.registerCleanupHandler),
      unregisterCleanupHandler: notice(bridgeNotices.unregisterCleanupHandler),
      sendCleanupDone: notice(bridgeNotices.cleanupDone),
    },
  };
}

type AnyListener = (...values: unknown[]) => void;

/**
 * Runs in the page's own world and is handed over as source text, so it uses nothing from outside.
 * Each time a function crosses from the page to the bridge script it arrives as another object:
 * only here can `removeListener` tell which registration belongs to a function.
 */
export function publishDesktopApi(
  members: DesktopApiMembers,
  channels: readonly string[],
  listen: (route: string, listener: AnyListener) => Unsubscribe,
): void {
  const registrations = new Map<string, Map<AnyListener, Unsubscribe[]>>();
  const on = (kind: string, listener: AnyListener): void => {
    if (!channels.includes(kind)) return;
    const end = listen(kind, (...values) => listener(null, ...values));
    const ofKind = registrations.get(kind) ?? new Map<AnyListener, Unsubscribe[]>();
    registrations.set(kind, ofKind);
    ofKind.set(listener, [...(ofKind.get(listener) ?? []), end]);
  };
  const removeListener = (kind: string, listener: AnyListener): void => {
    const ends = registrations.get(kind)?.get(listener);
    ends?.pop()?.();
    if (ends?.length === 0) registrations.get(kind)?.delete(listener);
  };
  Object.defineProperty(globalThis, "desktopAPI", {
    value: Object.freeze({ ...members, on, removeListener }),
    enumerable: true,
  });
}
