import type { Streams } from "electron";
import { DISPLAY_MEDIA_PICK_LIMIT_MS } from "../../../shared/bridgeRoutes";
import { createLogger } from "../core/logging";
import { navigationCancelsPicker, type PageNavigation } from "./displayMediaNavigation";

const log = createLogger("MainWindow");

export interface Pick {
  /** None when the user cancelled. */
  sourceId: string | null;
  shareAudio: boolean;
}

type Unsubscribe = () => void;

/** The page that shows the picker, and what happens to it. */
export interface PickerPage {
  sendPickRequest(requestId: number): void;
  /** Every answer of the page, to whichever request. */
  onAnswer(listener: (pick: Pick, requestId: unknown) => void): Unsubscribe;
  onDestroyed(listener: () => void): Unsubscribe;
  onNavigation(listener: (details?: PageNavigation) => void): Unsubscribe;
  listSources(): Promise<{ id: string; name: string }[]>;
}

/** Waits for the page's choice; null when the picker went away or nobody chose in time. */
function waitForPick(page: PickerPage, requestId: number): Promise<Pick | null> {
  return new Promise((resolve) => {
    const settle = (pick: Pick | null): void => {
      clearTimeout(limit);
      for (const unsubscribe of subscriptions) unsubscribe();
      resolve(pick);
    };
    const limit = setTimeout(() => {
      log.warn(`[mainWindow] getDisplayMedia #${requestId}: picker timed out`);
      settle(null);
    }, DISPLAY_MEDIA_PICK_LIMIT_MS);
    const subscriptions = [
      page.onAnswer((pick, answeredId) => {
        if (answeredId === requestId) settle(pick);
      }),
      page.onDestroyed(() => settle(null)),
      page.onNavigation((details) => {
        if (navigationCancelsPicker(details)) settle(null);
      }),
    ];
    page.sendPickRequest(requestId);
  });
}

/**
 * Lets the page choose what a capture of its own shows; null denies the capture. The sources are listed
 * only after the choice: listing twice in quick succession makes macOS give the page empty images.
 */
export async function pickDisplayMedia(page: PickerPage, requestId: number): Promise<Streams | null> {
  const name = `[mainWindow] getDisplayMedia #${requestId}`;
  try {
    log.info(`${name}: sending pick-request to renderer`);
    const pick = await waitForPick(page, requestId);
    if (pick?.sourceId) {
      const source = (await page.listSources()).find(({ id }) => id === pick.sourceId);
      if (source) {
        log.info(`${name}: selected "${source.name}" audio=${pick.shareAudio}`);
        return {
          video: { id: source.id, name: source.name },
          ...(pick.shareAudio ? { audio: "loopback" as const } : {}),
        };
      }
      log.warn(`${name}: selected source was not found:`, pick.sourceId);
    }
    log.info(`${name}: user cancelled`);
  } catch (error) {
    log.error(`${name} error:`, error);
  }
  return null;
}
