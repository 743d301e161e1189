import { EventEmitter } from "node:events";

/** Reports only "shutdown". */
export const powerMonitor = new EventEmitter();
