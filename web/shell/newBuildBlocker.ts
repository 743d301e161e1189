import { AppRoute } from "../platform/routePaths";
import { type BusyReason, reloadBusyReasonAtom } from "../stores/loss";
import { sharedStore } from "../stores/sharedStore";
import { uploadQueueAtom } from "../stores/uploadQueueState";
import { isPresenterAtWorkAtom } from "../streaming/store/recentPresenter";
import { watermarkTextAtom } from "../streaming/store/streamingState";

export type NewBuildReloadBlocker = BusyReason | "offline" | "editing" | "not-idle-route";

const IDLE_ROUTES: readonly string[] = [
  "/",
  "/desktop",
  "/home",
  "/onboarding",
  "/workspace/new",
  "/workspaces/onboarding",
  "/login",
  "/error",
  AppRoute.OPEN_DESKTOP,
];
const WORKSPACE_TAB =
  /^\/workspaces\/[^/]+(\/(overview|members|usage|features|settings|authentication|sso-setup))?$/;

/** A page that can be loaded anew without taking anything from its reader. */
export function isIdleRoute(path: string): boolean {
  const trimmed = path.replace(/(?!^)\/+$/, "");
  return IDLE_ROUTES.includes(trimmed) || WORKSPACE_TAB.test(trimmed);
}

const TEXT_INPUTS: readonly string[] = ["text", "email", "search", "url", "tel", "password", "number"];

export function isEditingText(element: Element | null = document.activeElement): boolean {
  if (element instanceof HTMLTextAreaElement) return element.value !== "";
  // An input without a type, or with one that the browser does not know, reports "text".
  if (element instanceof HTMLInputElement) return TEXT_INPUTS.includes(element.type) && element.value !== "";
  return element instanceof HTMLElement && element.isContentEditable;
}

/**
 * What a reload would take away although no field is being typed into: a dialog, the entry of a code that was mailed
 * (a new page would have to send another), and a wizard between two steps.
 */
const UNFINISHED = '[role="dialog"], [role="alertdialog"], [autocomplete="one-time-code"], [data-wizard]';

/** What speaks against a reload at this moment. */
export function newBuildReloadBlocker(): NewBuildReloadBlocker | null {
  const busy = sharedStore.get(reloadBusyReasonAtom);
  if (busy) return busy;
  if (sharedStore.get(isPresenterAtWorkAtom)) return "presenting";
  // Files for real-time delivery are stored nowhere: a new page wouldn't list them.
  if (sharedStore.get(uploadQueueAtom).some(({ uploadDeferred }) => uploadDeferred)) return "uploading";
  // The next presentation would go out without the name in its picture, and nobody would notice.
  if (sharedStore.get(watermarkTextAtom).trim()) return "editing";
  // A reload without a network swaps a working page for the browser's error page.
  if (!navigator.onLine) return "offline";
  if (!isIdleRoute(window.location.pathname)) return "not-idle-route";
  return isEditingText() || document.querySelector(UNFINISHED) ? "editing" : null;
}
