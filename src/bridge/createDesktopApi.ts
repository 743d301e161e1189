import type { GroupName, GroupOf, MembersOfKind } from "../shared/bridgeCalls";
import { bridgeEvents, SIGN_IN_LISTENING } from "../shared/bridgeRoutes";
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
export type DesktopApiMembers = Omit<GroupOf<"">, GroupName> & { [Name in GroupName]: GroupOf<Name> };

export function createDesktopApi(line: BridgeChannel): DesktopApiMembers {
  /** Members that pass their arguments on. The types of both ends are those of `DesktopApi`. */
  const passOn = (
    call: (route: string, ...values: unknown[]) => unknown,
    group: string,
    names: readonly string[],
  ) => {
    const prefix = group && `${group}.`;
    return Object.fromEntries(
      names.map((name) => [name, (...values: unknown[]) => call(prefix + name, ...values)]),
    );
  };
  const requests = <Name extends GroupName | "", Member extends MembersOfKind<Name, "request">>(
    group: Name,
    ...names: Member[]
  ) => passOn(line.invoke, group, names) as Pick<GroupOf<Name>, Member>;
  const notices = <Name extends GroupName | "", Member extends MembersOfKind<Name, "notice">>(
    group: Name,
    ...names: Member[]
  ) => passOn(line.send, group, names) as Pick<GroupOf<Name>, Member>;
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
  const onOAuthSuccess: DesktopApi["onOAuthSuccess"] = (listener) => {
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
    return path ? ((await line.invoke("files.grantRead", path)) as GrantedFile | null) : null;
  };

  return {
    appVersion: line.appVersion,
    ...requests(
      "",
      "getDesktopStartUrl",
      "startStreaming",
      "stopStreaming",
      "getStreamingStatus",
      "getDeviceName",
      "getSourcesWithThumbnails",
      "setMainWindowCollapsed",
      "checkForUpdates",
      "downloadUpdate",
      "installUpdate",
      "clearUpdateCacheAndRetry",
      "cancelUpdateDownload",
      "reportUpdateError",
      "getAutomaticBackgroundUpdates",
      "setAutomaticBackgroundUpdates",
      "getVersionInfo",
      "downloadSpecificVersion",
    ),
    ...notices(
      "",
      "setAudioEnabled",
      "setScreenKeptOn",
      "setLoss",
      "setContentProtection",
      "showLog",
      "setUploading",
      "openExternal",
      "startDamOAuth",
      "onLogout",
      "quit",
      "restart",
    ),
    selectDisplayMediaSource: (sourceId, shareAudio = false, requestId) =>
      line.send("selectDisplayMediaSource", sourceId, shareAudio, requestId),
    onOAuthSuccess,
    onDamOAuthSuccess: subscription(bridgeEvents.damConnected),
    onJanusServerUnavailable: subscription(bridgeEvents.janusServerUnavailable),
    setHdrEnabled: (enabled) => line.send("setHdrEnabled", Boolean(enabled)),
    onWebSocketSend: lasting(bridgeEvents.socketRelay),
    getPathForFile: (file) => line.getPathForFile(file),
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
      ...requests(
        "streaming",
        "initialize",
        "updateConfig",
        "start",
        "stop",
        "startJanusPublishing",
        "stopJanusPublishing",
        "getPublishStats",
        "getPublishLogTail",
        "getPublishNetwork",
        "getStatus",
        "pausePlayback",
        "resumePlayback",
        "seekTo",
        "setLoop",
        "stepForward",
        "stepBackward",
        "setVideoFPS",
        "setVideoBitrate",
        "setScreenshareBitrateOverride",
        "setVideoResolution",
        "setAudioEnabled",
        "setPreviewEnabled",
        "setWatermark",
        "getWatermark",
        "selectScreenSource",
        "selectWindowSource",
        "selectFileSource",
        "selectPremiereSource",
        "clearSource",
        "notifyDamSourceSelected",
        "checkBlockedProcesses",
      ),
      onStatusUpdate: subscription(bridgeEvents.engineStatus),
      onBlockedProcessesChanged: subscription(bridgeEvents.blockedProcesses),
      onJanusConnectionLost: subscription(bridgeEvents.janusConnectionLost),
      onJanusReconnected: subscription(bridgeEvents.janusReconnected),
    },
    premiere: requests("premiere", "checkAvailable"),
    screen: requests("screen", "checkPermission", "requestPermission", "openSystemPreferences"),
    auth: requests(
      "auth",
      "getToken",
      "setToken",
      "syncToken",
      "startWatchingAuthToken",
      "stopWatchingAuthToken",
    ),
    network: requests("network", "getWiFiInfo"),
    local: {
      ...requests("local", "handleOffer", "handleIceCandidate", "disconnect"),
      onIceCandidate: subscription(bridgeEvents.previewCandidate),
    },
    sentry: requests("sentry", "setUser"),
    offline: notices("offline", "retry"),
    files: {
      ...requests("files", "stat", "readRange", "revokeRead"),
      grantRead,
    },
    advancedMode: requests("advancedMode", "set", "get"),
    webSocketSingleton: notices(
      "webSocketSingleton",
      "registerCleanupHandler",
      "unregisterCleanupHandler",
      "sendCleanupDone",
    ),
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
