import { homedir, tmpdir } from "node:os";
import { getFilePath } from "../../core/app";
import { createLogger } from "../../core/logging";
import { getNativeAddon } from "../../native/addonLoader";
import { requestElevatedCopy, startDetached } from "../../premiere/elevatedCopy";
import { isPremiereRunning } from "../../premiere/isPremiereRunning";
import { moveTransmitterBundle, pluginPlace } from "../../premiere/transmitterPlugin";
import { handleRequests } from "../bridgeHandlers";

const log = createLogger("AdobeHandlers");

const handlePremiereCheckAvailable = (): boolean => isPremiereRunning(getNativeAddon());

export function registerAdobeHandlers() {
  const requests = handleRequests({ "premiere.checkAvailable": handlePremiereCheckAvailable });
  log.info("Adobe handlers registered");
  return requests;
}

/** Once per start, in the background. */
export function initializeAdobeIntegration(): void {
  const { platform } = process;
  void moveTransmitterBundle({
    place: pluginPlace(platform, process.env.HOME || homedir()),
    sourceOf: (name) => getFilePath("plugins", name),
    requestElevatedCopy: (sourcePath, destinationPath) =>
      requestElevatedCopy(sourcePath, destinationPath, {
        platform,
        temporaryFolder: process.env.TEMP || tmpdir(),
        start: startDetached,
      }),
  });
  log.info("Adobe integration initialized");
}
