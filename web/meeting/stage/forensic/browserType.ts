export type BrowserType = "Chrome" | "Safari" | "Firefox" | "Others";

/** First match wins: nearly every browser also names the ones below it. */
const PATTERNS: readonly (readonly [BrowserType, RegExp])[] = [
  ["Firefox", /firefox|fxios/i],
  ["Chrome", /chrome|chromium|crios|edg\/|edga|edgios|opr\//i],
  ["Safari", /safari|applewebkit/i],
];

export function browserTypeOf(userAgent: string): BrowserType {
  return PATTERNS.find(([, pattern]) => pattern.test(userAgent))?.[0] ?? "Others";
}

/** Only these let a page redraw the frames of a live track. */
export const isWatermarkBrowserSupported = (type: BrowserType) => type === "Chrome" || type === "Safari";
