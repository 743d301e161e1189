import { createLogger } from "../core/logging";
import type { UpdateRequest } from "../updates/autoUpdateHandlers";
import type { NoticeHandlers, RequestHandlers } from "./bridgeHandlers";
import { registerAdobeHandlers } from "./handlers/adobeHandlers";
import { registerAuthHandlers } from "./handlers/authHandlers";
import { registerDamHandlers } from "./handlers/damHandlers";
import { registerFileReadHandlers } from "./handlers/fileReadHandlers";
import { registerJanusHandlers } from "./handlers/janusHandlers";
import { registerMiscHandlers } from "./handlers/miscHandlers";
import { registerNetworkHandlers } from "./handlers/networkHandlers";
import { registerStreamingHandlers } from "./handlers/streamingHandlers";
import { registerSystemHandlers } from "./handlers/systemHandlers";

const log = createLogger("IPC");

/** Of a packaged build's updater, and of the main window. */
type RegisteredElsewhere =
  | UpdateRequest
  | "offline.retry"
  | "selectDisplayMediaSource"
  | "webSocketSingleton.registerCleanupHandler"
  | "webSocketSingleton.unregisterCleanupHandler"
  | "webSocketSingleton.sendCleanupDone";

/**
 * In this order; once per process, since a request takes one handler. A call of the page without a handler
 * doesn't compile.
 */
export function registerAllIPCHandlers(): Omit<RequestHandlers & NoticeHandlers, RegisteredElsewhere> {
  log.info("Registering all IPC handlers...");
  const handlers = {
    ...registerSystemHandlers(),
    ...registerAuthHandlers(),
    ...registerStreamingHandlers(),
    ...registerJanusHandlers(),
    ...registerAdobeHandlers(),
    ...registerDamHandlers(),
    ...registerFileReadHandlers(),
    ...registerNetworkHandlers(),
    ...registerMiscHandlers(),
  };
  log.info("All IPC handlers registered");
  return handlers;
}
