/** What the preview area shows. Each kind of source has a hook that returns this while it is chosen, else null. */
export type PopoverPreview =
  /** Stands in for a picture. */
  | { text: string; isProtected?: boolean }
  | {
      /** It can be played, sought and stepped through. A capture only runs. */
      isFile: boolean;
      hasSound: boolean;
      /**
       * Shows the source on the panel's element, and calls `fail` if there is nothing to show. Returns the function
       * that takes it off again.
       */
      attach(video: HTMLVideoElement, fail: () => void): () => void;
    };

/** For `attach`, of anything that the element has loaded by its own means. */
export function emptyVideo(video: HTMLVideoElement): void {
  delete video.dataset.frameRate;
  video.removeAttribute("src");
  video.srcObject = null;
  video.load();
}
