/*
 * Pipes encoded streams through one `PtsTrailerWriter`, while messages feed its stamper with draws
 * and set its frame rate. Draws come from the page's messages or over a port, which also carries
 * the writer's notices back.
 */
import {
  type DrawNote,
  type EncodedStreams,
  type PtsSendWorkerMessage,
  PtsTrailerWriter,
} from "../stamping/ptsTrailerWriter";
import { wallNowMs } from "../wallClock";

type Transformer = EncodedStreams & { options?: { fps?: number } };

let drawPort: MessagePort | undefined;
/**
 * `drawPort` is looked up at each notice, so those raised before a port arrives are dropped.
 */
const writer = new PtsTrailerWriter(0, (notice) => drawPort?.postMessage(notice));

self.addEventListener("rtctransform", (event) => {
  const { transformer } = event as Event & { transformer: Transformer };
  if (transformer.options?.fps) writer.fps = transformer.options.fps;
  void writer.pipe(transformer);
});

self.addEventListener("message", ({ data }: MessageEvent<PtsSendWorkerMessage>) => {
  if (data.type === "draw") writer.stamper.noteDraw(data.wallMs, data.pts, wallNowMs());
  if (data.type === "fps") writer.fps = data.fps;
  if (data.type === "draw-port") {
    drawPort = data.port;
    drawPort.onmessage = ({ data: write }: MessageEvent<DrawNote>) =>
      writer.stamper.noteWrite(write.wallMs, write.pts, wallNowMs());
  }
});
