import { homedir, tmpdir } from "node:os";
import { ipcMain } from "electron";
import { bridgeRequests } from "../../../../shared/bridgeRoutes";
import { getFilePath } from "../../core/app";
import { createLogger } from "../../core/logging";
import { getNativeAddon } from "../../native/addonLoader";
import { requestElevatedCopy, startDetached } from "../../premiere/elevatedCopy";
import { isPremiereRunning } from "../../premiere/isPremiereRunning";
import { moveTransmitterBundle, pluginPlace } from "../../premiere/transmitterPlugin";

const log = createLogger("AdobeHandlers");

export function registerAdobeHandlers(): void {
  ipcMain.handle(bridgeRequests.checkPremiereAvailable, () => isPremiereRunning(getNativeAddon()));
  log.info("Adobe handlers registered");
}

/** Once per start, in the background. */
export function initializeAdobeIntegration(): void {
  const { platform } = process;
  void moveTransmitterBundle({
    place: pluginPlace(platform, process.env.HOME || homedir()),
    sourceOf: (name) => getFilePath("plugins", name),
    async requestElevatedCopy(sourcePath, destinationPath) {
      const temporaryFolder = process.env.TEMP || tmpdir();
      await requestElevatedCopy(sourcePath, destinationPath, {
        platform,
        temporaryFolder,
        start: startDetached,
      });
    },
  });
  log.info("Adobe integration initialized");
}
