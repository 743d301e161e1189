/** Marks a tab that was opened to watch protected content which the meeting client cannot play. */
export const DRM_POPUP_SESSION_KEY = "isDrmPopup";

export function readDrmPopupMark(): string | null {
  try {
    return window.sessionStorage.getItem(DRM_POPUP_SESSION_KEY);
  } catch {
    return null;
  }
}
