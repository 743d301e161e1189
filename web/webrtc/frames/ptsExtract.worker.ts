import { type EncodedFrame, PtsExtractor } from "./extractPts";
import type { PtsExtractNotice, PtsExtractWorkerMessage } from "./ptsExtractMessages";
import { PtsRing } from "./ptsRing";

const extractor = new PtsExtractor((notice) => self.postMessage(notice));

function pump(readable: ReadableStream, writable: WritableStream): void {
  const strip = new TransformStream<EncodedFrame, EncodedFrame>({
    transform(frame, controller) {
      try {
        extractor.strip(frame);
      } catch (error) {
        console.error("[ptsExtractWorker] transform pump error:", error);
      }
      // Passed on even if its trailer can't be read: a missing frame would freeze the video.
      controller.enqueue(frame);
    },
  });
  readable
    .pipeThrough(strip)
    .pipeTo(writable)
    .catch((error: unknown) => console.error("[ptsExtractWorker] transform pump error:", error));
}

interface ReceiverTransformer {
  readable: ReadableStream;
  writable: WritableStream;
  sendKeyFrameRequest?(): Promise<void>;
}

let transformer: ReceiverTransformer | undefined;

self.addEventListener("rtctransform", (event) => {
  transformer = (event as Event & { transformer: ReceiverTransformer }).transformer;
  pump(transformer.readable, transformer.writable);
  self.postMessage({ type: "started" } satisfies PtsExtractNotice);
});

self.addEventListener("message", ({ data }: MessageEvent<PtsExtractWorkerMessage>) => {
  if (data.type === "init-shared" && data.buffer instanceof SharedArrayBuffer) {
    extractor.ring = new PtsRing(data.buffer);
  }
  // Rejects once the receiver is gone, when no frame is needed any more.
  if (data.type === "ask-key-frame") transformer?.sendKeyFrameRequest?.().catch(() => {});
  if (data.type === "init" && data.readable && data.writable) pump(data.readable, data.writable);
});
