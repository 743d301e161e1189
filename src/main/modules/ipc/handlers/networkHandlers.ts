import { ipcMain } from "electron";
import { bridgeRequests } from "../../../../shared/bridgeRoutes";
import { createLogger } from "../../core/logging";
import { handleGetWiFiInfo } from "../../system/wifiInfo";

const log = createLogger("NetworkHandlers");

export function registerNetworkHandlers(): void {
  ipcMain.handle(bridgeRequests.getWiFiInfo, () =>
    handleGetWiFiInfo(async () => (await import("systeminformation")).wifiConnections()),
  );
  log.info("Network handlers registered");
}
