import { listen } from "../lib/listen";

const UPLOAD_COMPLETE_EVENT = "hls-upload-complete";

/** Tells this page's players that it has uploaded all of a file. */
export function announceUploadComplete(assetId: string): void {
  window.dispatchEvent(new CustomEvent(UPLOAD_COMPLETE_EVENT, { detail: { assetId } }));
}

/** Returns the unsubscribe function. */
export const onUploadComplete = (listener: (assetId: string) => void): (() => void) =>
  listen(window, { [UPLOAD_COMPLETE_EVENT]: (event) => listener((event as CustomEvent).detail.assetId) });
