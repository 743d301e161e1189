import { usableMainWindow } from "./sendToMainWindow";

export function focusMainWindow(): void {
  const window = usableMainWindow();
  if (!window) return;
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}
