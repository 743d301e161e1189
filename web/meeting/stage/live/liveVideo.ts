/** An element for a live stream. React doesn't own it, so it can move from one component to another. */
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

/** Offers an element that shows a stream before the application runs to the stage; null withdraws it. */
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
