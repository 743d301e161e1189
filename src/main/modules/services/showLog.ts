import { join } from "node:path";
import { shell } from "electron";
import { Files } from "../core/constants";
import { appState } from "../core/state";

/** Shows the file that support asks for. On Windows, the user-data folder has moved since the log was opened. */
export function showLog(): void {
  shell.showItemInFolder(join(appState.config?.userData ?? "", Files.MAIN_LOG));
}
