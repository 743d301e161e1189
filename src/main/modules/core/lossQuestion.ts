import { dialog } from "electron";
import type { DesktopLoss } from "../../../shared/desktopApi";
import { focusMainWindow } from "./focusMainWindow";
import { usableMainWindow } from "./sendToMainWindow";

/** The system's shutdown asks all programs to quit, and an open question would stop it. */
const SHUTDOWN_MS = 60_000;

/** What the page has told last. */
let loss: DesktopLoss | null = null;
let shutdownAt = Number.NEGATIVE_INFINITY;
let isAsking = false;

export function setLoss(told: DesktopLoss | null): void {
  loss = told;
}

export function noteShutdown(): void {
  shutdownAt = Date.now();
}

/** Asks, if quitting or a reload would end a presentation or uploads. False while the question is open already. */
export async function confirmLoss(action: "Quit" | "Reload"): Promise<boolean> {
  const text = action === "Quit" ? loss?.quitText : loss?.reloadText;
  const window = usableMainWindow();
  if (!text || !window || Date.now() - shutdownAt < SHUTDOWN_MS) return true;
  // The question is attached to it, and can't be seen while the window is minimised or hidden.
  focusMainWindow();
  if (isAsking) return false;
  isAsking = true;
  try {
    const { response } = await dialog.showMessageBox(window, {
      type: "question",
      message: `${action}?`,
      detail: text,
      buttons: [action, "Cancel"],
      defaultId: 1,
      cancelId: 1,
    });
    return response === 0;
  } finally {
    isAsking = false;
  }
}
