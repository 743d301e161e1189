/*
 * Exposes IPC calls, one start argument and the look-up of file paths to the page's own scripts as
 * `bridge`.
 */
import { contextBridge, ipcRenderer, webUtils } from "electron";

contextBridge.exposeInMainWorld("bridge", {
  greeting: process.argv.find((arg) => arg.startsWith("--greeting=")),
  invoke: (route: string, ...values: unknown[]) => ipcRenderer.invoke(route, ...values),
  send: (route: string, ...values: unknown[]) => ipcRenderer.send(route, ...values),
  // `void` drops the emitter that `on` returns, so that it does not have to cross to the page.
  on: (route: string, listener: () => void) => void ipcRenderer.on(route, listener),
  removeListener: (route: string, listener: () => void) => void ipcRenderer.removeListener(route, listener),
  getPathForFile: (file: File) => webUtils.getPathForFile(file),
});
