// Takes the place of the module "electron" in the desktop process.

// `app` comes first: loading it starts the browser, which takes longer than everything else.
export { app } from "./app/app";
export { autoUpdater } from "./app/systemUpdater";
export { desktopCapturer } from "./system/desktopCapturer";
export { dialog } from "./system/dialog";
export { ipcMain } from "./system/ipcMain";
export { Menu } from "./system/menu";
export { nativeImage } from "./system/nativeImage";
export { net } from "./system/net";
export { powerMonitor } from "./system/powerMonitor";
export { powerSaveBlocker } from "./system/powerSaveBlocker";
export { screen } from "./system/screen";
export { session } from "./system/session";
export { shell } from "./system/shell";
export { systemPreferences } from "./system/systemPreferences";
export { BrowserWindow } from "./window/browserWindow";
