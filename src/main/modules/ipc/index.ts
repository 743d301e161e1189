import { createLogger } from "../core/logging";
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

/** In this order; once per process, since a request takes one handler. A request without one is rejected. */
const handlerGroups = [
  registerSystemHandlers,
  registerAuthHandlers,
  registerStreamingHandlers,
  registerJanusHandlers,
  registerAdobeHandlers,
  registerDamHandlers,
  registerFileReadHandlers,
  registerNetworkHandlers,
  registerMiscHandlers,
];

export function registerAllIPCHandlers(): void {
  log.info("Registering all IPC handlers...");
  for (const register of handlerGroups) register();
  log.info("All IPC handlers registered");
}
