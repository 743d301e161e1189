import { meetingAhead, takeAhead } from "../../state/meetingAhead";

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

/** The element that already shows the stream, if there is one. */
export function takeLiveVideo(stream: MediaStream | null): HTMLVideoElement | null {
  if (!stream || meetingAhead.picture?.video.srcObject !== stream) return null;
  const picture = takeAhead("picture");
  picture?.onTaken();
  return picture?.video ?? null;
}
