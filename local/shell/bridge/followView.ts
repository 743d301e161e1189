import { tell } from "./hostLine";

/** The desktop process cannot ask for these at once, so it is told of every change. */
export function followView(): void {
  document.addEventListener("fullscreenchange", () => {
    tell({ type: "fullScreen", active: document.fullscreenElement !== null });
  });
  document.addEventListener("visibilitychange", () => {
    tell({ type: "visibility", isVisible: document.visibilityState === "visible" });
  });
}
