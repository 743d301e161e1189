import { type BrowserWindow, desktopCapturer } from "electron";
import { bridgeEvents } from "../../../shared/bridgeRoutes";
import { errorText } from "../core/errorText";
import { createLogger } from "../core/logging";
import { sendToPage } from "../core/sendToMainWindow";
import { onNotice } from "../ipc/bridgeHandlers";
import { type PickerPage, pickDisplayMedia } from "./displayMediaPick";

const log = createLogger("MainWindow");

function pickerPage({ webContents }: BrowserWindow): PickerPage {
  return {
    sendPickRequest: (requestId) =>
      sendToPage(webContents, bridgeEvents.displayMediaPickRequest, requestId, process.platform),
    onAnswer: (listener) =>
      onNotice("selectDisplayMediaSource", (_event, sourceId: unknown, shareAudio, requestId) =>
        listener(
          { sourceId: typeof sourceId === "string" ? sourceId : null, shareAudio: shareAudio === true },
          requestId,
        ),
      ),
    onDestroyed(listener) {
      webContents.once("destroyed", listener);
      return () => webContents.removeListener("destroyed", listener);
    },
    onNavigation(listener) {
      webContents.on("did-start-navigation", listener);
      return () => webContents.removeListener("did-start-navigation", listener);
    },
    // Only the ids are compared.
    listSources: () =>
      desktopCapturer.getSources({ types: ["screen", "window"], thumbnailSize: { width: 1, height: 1 } }),
  };
}

/** Lets the page of this window choose what its own screen captures show; replaces an earlier window's. */
export function installDisplayMediaPicker(window: BrowserWindow): void {
  const page = pickerPage(window);
  let requestCount = 0;
  window.webContents.session.setDisplayMediaRequestHandler((_request, callback) => {
    requestCount += 1;
    const requestId = requestCount;
    void pickDisplayMedia(page, requestId).then((streams) => {
      try {
        callback(streams);
      } catch (error) {
        // The frame that asked can be gone by now.
        log.warn("cancel callback error:", requestId, errorText(error));
      }
    });
  });
}
