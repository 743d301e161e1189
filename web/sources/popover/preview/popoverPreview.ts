/** What the preview area shows. Each kind of source has a hook that returns this while it is chosen, else null. */
export type PopoverPreview =
  /** Stands in for a picture. */
  | { text: string }
  | {
      /** It can be played, sought and stepped through. A capture only runs. */
      isFile: boolean;
      /** Shows the source on the panel's element. Returns the function that takes it off again. */
      attach(video: HTMLVideoElement): () => void;
    };

/** For `attach`, of anything that the element has loaded by its own means. */
export function emptyVideo(video: HTMLVideoElement): void {
  delete video.dataset.frameRate;
  video.removeAttribute("src");
  video.srcObject = null;
  video.load();
}
