import type { WatermarkMarks } from "../../../overlays/watermark/paintWatermark";
import { trackFrames } from "../../../platform/trackFrames";
import { createToneMapRenderer } from "../hdr/toneMapRenderer";
import type { HdrSource } from "../hdr/toneMapShader";
import { markFrames } from "./markFrames";
import type {
  FrameSource,
  SentMarks,
  WatermarkWorkerAnswer,
  WatermarkWorkerMessage,
} from "./watermarkWorkerMessages";

let marks: WatermarkMarks;
const takeMarks = ({ textWatermark: textLines, bitmapWatermark: bitmap }: SentMarks) => {
  marks = { textLines, bitmap };
};

function answer(message: WatermarkWorkerAnswer, transfer: Transferable[] = []): void {
  self.postMessage(message, { transfer });
}

function openFrames(source: FrameSource, isToneMapped: boolean) {
  if ("readable" in source) {
    answer({ isToneMapped });
    return source;
  }
  const { readable } = new trackFrames.MediaStreamTrackProcessor({ track: source.track });
  const { track, writable } = new trackFrames.VideoTrackGenerator();
  answer({ track, isToneMapped }, [track as unknown as Transferable]);
  return { readable, writable };
}

async function processWatermarkedTrack({
  hdr,
  ...source
}: FrameSource & { hdr: HdrSource | undefined }): Promise<void> {
  const context = new OffscreenCanvas(1, 1).getContext("2d", { alpha: false });
  if (!context) {
    answer({ error: "no-2d-context" });
  } else if ("track" in source && source.track.readyState !== "live") {
    answer({ error: "track-not-live" });
  } else if ("track" in source && !("VideoTrackGenerator" in self)) {
    answer({ error: "no-frame-access" });
  } else {
    const sdr = new OffscreenCanvas(1, 1);
    const renderer = hdr && createToneMapRenderer(sdr, hdr);
    const toSdr = (frame: VideoFrame) =>
      renderer?.draw(frame, frame.displayWidth, frame.displayHeight) ? sdr : frame;
    const { readable, writable } = openFrames(source, Boolean(renderer));
    // A stopped track ends the frames with an error; the page sees the end of the marked track.
    await readable
      .pipeThrough(markFrames(context, () => marks, toSdr))
      .pipeTo(writable)
      .catch(() => {});
    renderer?.dispose();
  }
  self.close();
}

self.addEventListener("message", ({ data }: MessageEvent<WatermarkWorkerMessage>) => {
  // Any other message has no marks, and would take them from the frames that follow.
  if (data.type === "insertable-stream" || data.type === "marks") takeMarks(data);
  if (data.type === "insertable-stream") void processWatermarkedTrack(data);
});
