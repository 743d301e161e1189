import { contextBridge, ipcRenderer, webUtils } from "electron";
import type { BridgeNotice, BridgeRequest } from "../shared/bridgeCalls";
import { LISTENABLE_CHANNELS, SIGN_IN_LISTENING } from "../shared/bridgeRoutes";
import type { Unsubscribe } from "../shared/desktopApi";
import { LaunchFlag, launchFlagValue } from "../shared/launchFlags";
import { isTrustedUrl } from "../shared/trustedUrl";
import { createDesktopApi, publishDesktopApi } from "./createDesktopApi";

ipcRenderer.setMaxListeners(0);
// The earlier page of this window is gone, and with it its listener for sign-in codes and its clean-up:
// without this, quitting from the offline page would wait for a response that cannot come.
ipcRenderer.send(SIGN_IN_LISTENING, false);
ipcRenderer.send("webSocketSingleton.unregisterCleanupHandler" satisfies BridgeNotice);
// Nobody else could stop what it presented, which would go on behind the offline page.
ipcRenderer.invoke("streaming.stopJanusPublishing" satisfies BridgeRequest).catch(() => {});
ipcRenderer.send("setScreenKeptOn" satisfies BridgeNotice, false);
ipcRenderer.send("setLoss" satisfies BridgeNotice, null);
ipcRenderer.send("setContentProtection" satisfies BridgeNotice, false);
ipcRenderer.send("setUploading" satisfies BridgeNotice, false);
// Only the console narrows the window, and users can't widen it: a sign-in page after it would stay narrow.
ipcRenderer.invoke("setMainWindowCollapsed" satisfies BridgeRequest, false).catch(() => {});

function listen(route: string, listener: (...values: unknown[]) => void): Unsubscribe {
  const wrapper = (_delivery: unknown, ...values: unknown[]): void => listener(...values);
  ipcRenderer.on(route, wrapper);
  return () => {
    ipcRenderer.removeListener(route, wrapper);
  };
}

const members = createDesktopApi({
  invoke: (route, ...values) => ipcRenderer.invoke(route, ...values),
  send: (route, ...values) => ipcRenderer.send(route, ...values),
  listen,
  getPathForFile: (file) => webUtils.getPathForFile(file),
  appVersion: launchFlagValue(process.argv, LaunchFlag.AppVersion),
});

// The window can come to another site, whose page would see all windows of the user, and present them.
if (isTrustedUrl(location.href, launchFlagValue(process.argv, LaunchFlag.StartUrl) ?? "")) {
  contextBridge.executeInMainWorld({
    func: publishDesktopApi,
    args: [members, [...LISTENABLE_CHANNELS], listen],
  });
}
