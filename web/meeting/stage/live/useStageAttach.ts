import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import { playMedia } from "../../../stores/viewerSound";

interface StageAttachInput {
  videoRef: RefObject<HTMLVideoElement | null>;
  stream: MediaStream | null | undefined;
  /** The element knows the video's size. */
  onMetadata?: () => void;
  /** The stream's first frame is there. */
  onHasData?: () => void;
}

const TAG = "[stage-attach]";

const describeTracks = (stream: MediaStream) =>
  stream
    .getTracks()
    .map(({ kind, readyState, muted }) => `${kind}:${readyState}${muted ? ":muted" : ""}`)
    .join(",") || "none";

/** An element that plays only audio is ready too, but still black. */
const hasPicture = (video: HTMLVideoElement, stream: MediaStream) =>
  video.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA &&
  (video.videoWidth > 0 || stream.getVideoTracks().length === 0);

function attach(
  video: HTMLVideoElement,
  stream: MediaStream,
  { onMetadata, onPicture }: { onMetadata(): void; onPicture(): void },
): () => void {
  const ending = new AbortController();
  const { signal } = ending;
  const look = () => {
    if (hasPicture(video, stream)) onPicture();
  };
  video.addEventListener("loadedmetadata", onMetadata, { signal });
  for (const event of ["loadeddata", "canplay", "playing", "timeupdate", "resize"]) {
    video.addEventListener(event, look, { signal });
  }
  stream.addEventListener(
    "addtrack",
    () => console.info(`${TAG} addtrack → tracks ${describeTracks(stream)}, paused ${video.paused}`),
    { signal },
  );

  // Set again, the stream that the element already shows would start anew.
  if (video.srcObject !== stream) video.srcObject = stream;
  console.info(`${TAG} attached stream ${stream.id} tracks ${describeTracks(stream)}`);
  playMedia(video).then(
    () => console.info(`${TAG} play() ok (tracks ${describeTracks(stream)})`),
    (error: Error) => {
      if (signal.aborted) return;
      console.info(
        `${TAG} play() rejected: ${error.name} (tracks ${describeTracks(stream)}, paused ${video.paused})`,
      );
    },
  );
  const frame = video.requestVideoFrameCallback?.(onPicture);
  look();
  return () => {
    ending.abort();
    if (frame !== undefined) video.cancelVideoFrameCallback(frame);
    video.srcObject = null;
    console.info(`${TAG} effect cleanup for ${stream.id}`);
  };
}

/** Plays a live stream in the stage's element. Returns whether its video is there. */
export function useStageAttach({ videoRef, stream, onMetadata, onHasData }: StageAttachInput): boolean {
  const callbacks = useRef({ onMetadata, onHasData });
  callbacks.current = { onMetadata, onHasData };
  const [shown, setShown] = useState<MediaStream | null>(null);

  // Before the first paint: the element may show the stream already.
  useLayoutEffect(() => {
    const video = videoRef.current;
    if (!video || !stream) return;
    let isShown = false;
    return attach(video, stream, {
      onMetadata: () => callbacks.current.onMetadata?.(),
      onPicture() {
        if (isShown) return;
        isShown = true;
        setShown(stream);
        callbacks.current.onHasData?.();
      },
    });
  }, [videoRef, stream]);

  return Boolean(stream) && shown === stream;
}
