import { app, dialog, Menu } from "electron";
import { bridgeEvents } from "../../../shared/bridgeRoutes";
import { CHECK_FAILED_NOTICE, type VersionEntry } from "../../../shared/desktopUpdates";
import { createLogger } from "../core/logging";
import { confirmLoss } from "../core/lossQuestion";
import { sendToMainWindow, usableMainWindow } from "../core/sendToMainWindow";
import { type MenuCommands, menuTemplate } from "./menuTemplate";

const log = createLogger("MenuBuilder");

/** What the menu needs of the updater. */
export interface MenuUpdates {
  checkForUpdates(): Promise<unknown>;
  getPreviousVersion(): VersionEntry | null;
  automaticBackground: boolean;
  setAutomaticBackground(on: boolean): void;
}

async function checkForUpdates(updates: MenuUpdates): Promise<void> {
  log.info("Manual update check requested");
  sendToMainWindow(bridgeEvents.manualUpdateCheckStarted);
  try {
    await updates.checkForUpdates();
  } catch (error) {
    log.error("Manual update check error:", error);
    await dialog.showMessageBox({
      type: "error",
      ...CHECK_FAILED_NOTICE,
      buttons: ["OK"],
    });
  }
}

async function rollBack(updates: MenuUpdates): Promise<void> {
  log.info("Rollback clicked");
  const previous = updates.getPreviousVersion();
  log.info("Previous version:", previous);
  if (previous) {
    sendToMainWindow(bridgeEvents.showRollbackDialog, previous);
    return;
  }
  const message = {
    type: "info" as const,
    title: "No Previous Version",
    message: "No previous version is available for rollback.",
    buttons: ["OK"],
  };
  const window = usableMainWindow();
  await (window ? dialog.showMessageBox(window, message) : dialog.showMessageBox(message));
}

async function reload({ isForced }: { isForced: boolean }): Promise<void> {
  if (!(await confirmLoss("Reload"))) return;
  const page = usableMainWindow()?.webContents;
  if (isForced) page?.reloadIgnoringCache();
  else page?.reload();
}

/** Builds the application menu, again whenever the stored update preference has changed underneath it. */
export function initializeMenu(updates?: MenuUpdates): void {
  const commands: MenuCommands | undefined = updates && {
    checkForUpdates: () => void checkForUpdates(updates),
    rollBack: () => void rollBack(updates),
    automaticBackground: updates.automaticBackground,
    setAutomaticBackground(on) {
      updates.setAutomaticBackground(on);
      log.info("Automatic background updates:", on);
    },
  };
  const template = menuTemplate(
    process.platform,
    app.name,
    (options) => void reload(options),
    app.isPackaged ? commands : undefined,
  );
  Menu.setApplicationMenu(Menu.buildFromTemplate(template));
  log.info("Application menu created");
  log.info("Menu system initialized");
}
