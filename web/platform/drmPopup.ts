import { tabStorage } from "./browserStorage";

/** Marks a tab that was opened to watch protected content which the meeting client cannot play. */
export const DRM_POPUP_SESSION_KEY = "isDrmPopup";

export function readDrmPopupMark(): string | null {
  return tabStorage.read(DRM_POPUP_SESSION_KEY);
}
