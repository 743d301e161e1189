import type { CSSProperties } from "react";

/** "waking": visible, but the touch that brought the controls back must not press them as well. */
export type ControlsPhase = "hidden" | "waking" | "shown";

/**
 * Says for the whole room which of its controls take presses; the `press-...` utilities read it. All other
 * presses go to what lies below: the picture, a 3D scene, the pen.
 */
export const pressTargets = (phase: ControlsPhase, isDrawing: boolean) =>
  ({
    "--press-toolbar": phase === "shown" || isDrawing ? "auto" : "none",
    "--press-control": phase === "shown" ? "auto" : "none",
    "--press-track": phase === "shown" && !isDrawing ? "auto" : "none",
  }) as CSSProperties;
