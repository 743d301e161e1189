/** A nearly square window: an Android browser that counts its own bars into the height. */
const NEARLY_SQUARE = { above: 0.9, below: 1.2 };
const BROWSER_BARS_PX = 44;

export interface LandscapeView {
  userAgent: string;
  orientationType?: string;
  innerWidth: number;
  innerHeight: number;
  screenWidth: number;
  screenHeight: number;
  /** Of the part that can be seen, where the browser tells it. */
  visibleHeight?: number;
}

/** The height to hold the page at while an Android phone lies on its side; null when nothing is to be held. */
export function lockedHeightPx(view: LandscapeView): number | null {
  const { innerWidth, innerHeight, orientationType } = view;
  const isLandscape = orientationType ? orientationType.startsWith("landscape") : innerWidth > innerHeight;
  if (!isLandscape || !/android/i.test(view.userAgent)) return null;
  const visible = Math.round(view.visibleHeight ?? 0);
  if (visible > 0) return visible;
  const aspect = innerWidth / innerHeight;
  const isNearlySquare = aspect > NEARLY_SQUARE.above && aspect < NEARLY_SQUARE.below;
  return isNearlySquare ? Math.min(view.screenWidth, view.screenHeight) - BROWSER_BARS_PX : innerHeight;
}
