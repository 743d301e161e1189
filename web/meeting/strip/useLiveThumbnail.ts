import { type RefObject, useEffect, useState } from "react";
import {
  captureVideoThumbnail,
  renderPreviewThumbnail,
  storeRoomThumbnail,
} from "../../overlays/previewThumbnail";
import type { WatermarkMarks } from "../../overlays/watermark/paintWatermark";
import { useRoomPlaybackState } from "../../playback/sync/playbackState";
import type { StreamEntry } from "../../realtime/events/streams";
import type { JanusViewerClient } from "../live/janusViewerClient";
import { useForensicWatermarkQuery } from "../stage/forensic/useForensicWatermarkQuery";
import { useViewerMarks } from "../stage/forensic/useViewerMarks";
import { useStreamClient } from "../stage/useStreamClient";
import { meetingRoomStreams } from "../streams/meetingRoomStreams";

const GRAB_INTERVAL_MS = 10_000;
const FIRST_SERIES_TRIES = 6;
const RETRY_STEP_MS = 400;

/** Grabs a tile's picture from a live stream while the tile is in view. One that needs marks gets them, or none. */
export function useLiveThumbnail(
  meetingId: string,
  { roomId, forensicWatermarkEnabled }: StreamEntry,
  client: JanusViewerClient,
  tileRef: RefObject<HTMLElement | null>,
): string | undefined {
  const needsMarks = forensicWatermarkEnabled === true;
  const { watermark } = useForensicWatermarkQuery(meetingId, needsMarks);
  const marks = useViewerMarks(needsMarks ? watermark?.bitmapContent : undefined);
  const [picture, setPicture] = useState<string>();

  const record = useStreamClient(client);
  useEffect(() => {
    if (record) meetingRoomStreams.addAvailableStream(record);
  }, [record]);
  const stream = record?.mediaStream;
  const playback = useRoomPlaybackState(roomId);
  const sourceKey = playback && `${playback.sourceType} ${Math.round(playback.duration)}`;

  // biome-ignore lint/correctness/useExhaustiveDependencies: another source in the same stream is grabbed at once
  useEffect(() => {
    const tile = tileRef.current;
    if (!tile || !stream || (needsMarks && !marks)) return;
    let stop: (() => void) | undefined;
    let hasGrabbed = false;
    const observer = new IntersectionObserver((entries) => {
      stop?.();
      if (!entries.at(-1)?.isIntersecting) return;
      stop = runGrabLoop(stream, marks ?? undefined, hasGrabbed ? 1 : FIRST_SERIES_TRIES, (grabbed) => {
        hasGrabbed = true;
        setPicture(grabbed);
        storeRoomThumbnail(roomId, grabbed);
      });
    });
    observer.observe(tile);
    return () => {
      observer.disconnect();
      stop?.();
    };
  }, [tileRef, roomId, stream, needsMarks, marks, sourceKey]);

  return picture;
}

/** Returns the stop function. */
function runGrabLoop(
  stream: MediaStream,
  marks: WatermarkMarks | undefined,
  tries: number,
  onPicture: (picture: string) => void,
): () => void {
  const video = Object.assign(document.createElement("video"), { muted: true, playsInline: true });
  video.srcObject = stream;
  video.play().catch(() => {});
  let isStopped = false;
  let timer: ReturnType<typeof setTimeout>;

  const attempt = async (number: number) => {
    const picture = await grabFromTrack(stream, marks).catch(() => captureVideoThumbnail(video, marks));
    if (isStopped) return;
    if (picture) onPicture(picture);
    timer =
      !picture && number < tries
        ? setTimeout(() => void attempt(number + 1), RETRY_STEP_MS * number)
        : setTimeout(() => void attempt(tries), GRAB_INTERVAL_MS);
  };
  void attempt(1);

  return () => {
    isStopped = true;
    clearTimeout(timer);
    video.pause();
    video.srcObject = null;
  };
}

/** Rejects where the browser has no image capture. */
async function grabFromTrack(stream: MediaStream, marks: WatermarkMarks | undefined): Promise<string | null> {
  const [track] = stream.getVideoTracks();
  if (!track) return null;
  const capture = new ImageCapture(track) as ImageCapture & { grabFrame(): Promise<ImageBitmap> };
  const frame = await capture.grabFrame();
  try {
    return renderPreviewThumbnail(frame, frame.width, frame.height, marks);
  } finally {
    frame.close();
  }
}
