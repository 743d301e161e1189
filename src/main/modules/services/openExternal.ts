import { shell } from "electron";
import { createLogger } from "../core/logging";
import { withoutSecrets } from "../core/withoutSecrets";

const log = createLogger("SystemHandlers");
const ALLOWED = ["http:", "https:", "mailto:"];

/** Opens a URL in the system's own browser or mail program; anything else is dropped. */
export async function handleOpenExternal(url: unknown): Promise<void> {
  if (typeof url !== "string" || url === "") {
    log.warn("Invalid URL provided:", url);
    return;
  }
  let protocol: string;
  try {
    protocol = new URL(url).protocol;
  } catch (error) {
    log.error("Invalid URL:", error);
    return;
  }
  if (!ALLOWED.includes(protocol)) {
    log.warn("Blocked URL with disallowed protocol:", withoutSecrets(url));
    return;
  }
  try {
    await shell.openExternal(url);
  } catch (error) {
    log.error("Failed to open external URL:", error);
  }
}
