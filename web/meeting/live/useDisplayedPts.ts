import { type RefObject, useEffect } from "react";
import { installPressTracking, onPlaybackPress } from "../../playback/sync/playbackPress";
import { compareFrameAhead } from "./compareFrameAhead";
import type { JanusViewerClient } from "./janusViewerClient";

const FRAME_CLOCK_EVERY = 10;
const LOG_MISSES_EVERY = 30;

export type FrameTimingClient = Pick<
  JanusViewerClient,
  "lookupForRtp" | "lookupNearestForRtp" | "setLastDisplayedPTS" | "setLastDisplayedFps" | "displayedFrames"
>;

const canDecodeFrames = () => typeof VideoFrame !== "undefined";

/** The frame that the element holds, with its time on the decoder's clock. */
function withDecodedFrame(video: HTMLVideoElement, use: (frame: VideoFrame) => void): void {
  let frame: VideoFrame | undefined;
  try {
    frame = new VideoFrame(video);
    use(frame);
  } catch {
    // An element between two streams has no frame to give.
  } finally {
    frame?.close();
  }
}

function followDisplayedFrames(video: HTMLVideoElement, client: FrameTimingClient): () => void {
  const log = client.displayedFrames;
  let misses = 0;
  let clockFrames = 0;

  const noteFrameClock = (rtp: number) => {
    if (!log.wantsFrameClock() || !canDecodeFrames()) return;
    if (clockFrames % FRAME_CLOCK_EVERY === 0) {
      withDecodedFrame(video, ({ timestamp }) => log.noteFrameClock(rtp, timestamp / 1_000_000));
    }
    clockFrames += 1;
  };
  const noteFrame = (now: number, metadata: VideoFrameCallbackMetadata) => {
    const { rtpTimestamp: rtp, presentationTime, mediaTime } = metadata;
    if (typeof rtp !== "number") return;
    const hit = client.lookupForRtp(rtp);
    if (!hit) {
      misses += 1;
      if (misses % LOG_MISSES_EVERY === 1) {
        console.debug(`[displayed-pts] ring miss rtp ${rtp} (${misses} since the last hit)`);
      }
      return;
    }
    const { pts, fps } = hit;
    if (misses > 0) {
      console.debug(`[displayed-pts] hit after ${misses} misses: rtp ${rtp} → ${pts.toFixed(3)}`);
      misses = 0;
    }
    client.setLastDisplayedPTS(pts);
    client.setLastDisplayedFps(fps);
    log.noteFrame(presentationTime ?? now, pts, fps, rtp, mediaTime);
    noteFrameClock(rtp);
  };

  const look = (now: number, metadata: VideoFrameCallbackMetadata) => {
    request = video.requestVideoFrameCallback(look);
    noteFrame(now, metadata);
  };
  let request = video.requestVideoFrameCallback(look);

  log.setRtpResolver(client.lookupNearestForRtp);
  let endPresses = () => {};
  if (canDecodeFrames()) {
    installPressTracking(document);
    endPresses = onPlaybackPress((at) => {
      if (video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) return;
      withDecodedFrame(video, (frame) =>
        log.notePressFrame({
          at,
          mediaTime: frame.timestamp / 1_000_000,
          ...compareFrameAhead(video, frame),
        }),
      );
    });
  }
  return () => {
    endPresses();
    log.setRtpResolver(null);
    video.cancelVideoFrameCallback(request);
    client.setLastDisplayedPTS(null);
    client.setLastDisplayedFps(null);
    log.clear();
  };
}

/** Keeps account of which file frames the live stage shows. */
export function useDisplayedPts({
  videoRef,
  client,
  isDAM,
  videoReady,
}: {
  videoRef: RefObject<HTMLVideoElement | null>;
  client: unknown;
  isDAM: boolean;
  videoReady: boolean;
}): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: a ready video can be another element in the same ref
  useEffect(() => {
    const video = videoRef.current;
    const hasFrameTimes = !isDAM && client !== null && typeof client === "object" && "lookupForRtp" in client;
    if (!video?.requestVideoFrameCallback || !hasFrameTimes) return;
    return followDisplayedFrames(video, client as FrameTimingClient);
  }, [videoRef, client, isDAM, videoReady]);
}
