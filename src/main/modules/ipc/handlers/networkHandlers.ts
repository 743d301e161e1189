import { createLogger } from "../../core/logging";
import { handleGetWiFiInfo } from "../../system/wifiInfo";
import { handleRequests } from "../bridgeHandlers";

const log = createLogger("NetworkHandlers");

export function registerNetworkHandlers() {
  const requests = handleRequests({
    "network.getWiFiInfo": () =>
      handleGetWiFiInfo(async () => (await import("systeminformation")).wifiConnections()),
  });
  log.info("Network handlers registered");
  return requests;
}
