export interface DrawnTime {
  /** Seconds. */
  time: number;
  /** "pts" is the exact time of a file frame; "time" is an element's time, anywhere inside a frame. */
  kind: "pts" | "time";
}

export type FrameDrawnListener = (drawn: DrawnTime & { wallMs: number }) => void;

/** How long a seek may take to show its frame. */
export const LANDING_TIMEOUT_MS = 2_300;

/** A way of turning what the hidden element plays into a video track. */
export interface FramePath {
  readonly engine: "webcodecs" | "canvas";
  readonly track: MediaStreamTrack;
  /** The file time of the frame that is being published. */
  drawnTime(): DrawnTime;
  setFrameDrawnListener(listener: FrameDrawnListener | null): void;
  seek(time: number): void;
  /** Seeks the paused element. Resolves with the pts of the frame that shows then, or null when none came. */
  landOn(time: number, options: { webkit?: boolean }): Promise<number | null>;
  dispose(): void;
}

/** Browsers stop decoding and painting an element that is hidden or outside the document. */
export function mountOffscreenToPreventSuspend(element: HTMLElement): void {
  element.style.cssText = "position:fixed;left:-99999px;top:0;opacity:0;pointer-events:none;";
  element.ariaHidden = "true";
  document.body.append(element);
}
