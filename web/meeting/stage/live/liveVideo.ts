/** An element for a live stream. It belongs to no component, so that another one can go on with it. */
export function createLiveVideo(): HTMLVideoElement {
  const video = document.createElement("video");
  Object.assign(video, {
    autoplay: true,
    playsInline: true,
    muted: true,
    className: "absolute inset-0 size-full bg-stage object-contain",
  });
  video.setAttribute("aria-label", "Presentation");
  return video;
}

interface PictureAhead {
  video: HTMLVideoElement;
  onTaken(): void;
}

let ahead: PictureAhead | null = null;

/** Offers the element of a picture that is on the screen before the application runs; null ends the offer. */
export function offerLiveVideo(offer: PictureAhead | null): void {
  ahead = offer;
}

/** The element that already shows the stream, if there is one: a new one would be black until the next frame. */
export function takeLiveVideo(stream: MediaStream | null): HTMLVideoElement | null {
  if (!ahead || !stream || ahead.video.srcObject !== stream) return null;
  const { video, onTaken } = ahead;
  ahead = null;
  onTaken();
  return video;
}
