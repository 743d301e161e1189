import { join } from "node:path";
import { shell } from "electron";
import { Files } from "../core/constants";
import { AppState } from "../core/state";

/** Shows the file that support asks for. On Windows, the user-data folder has moved since the log was opened. */
export function showLog(): void {
  shell.showItemInFolder(join(AppState.getConfig()?.userData ?? "", Files.MAIN_LOG));
}
