import type { WatermarkMarks } from "../../../overlays/watermark/paintWatermark";
import { reportMissingModule } from "../../../platform/missingModules";
import { trackFrames } from "../../../platform/trackFrames";
import type { HdrSource } from "../hdr/toneMapShader";
import { type BrowserType, isWatermarkBrowserSupported } from "./browserType";
import type { SentMarks, WatermarkWorkerAnswer, WatermarkWorkerMessage } from "./watermarkWorkerMessages";

const WATERMARK_WORKER_TIMEOUT_MS = 10_000;

export interface WatermarkedStream {
  /** Holds the marked video and nothing else. */
  stream: MediaStream;
  /** The frames are converted to SDR as well. */
  isToneMapped?: boolean;
  setMarks(marks: WatermarkMarks): void;
  stop(): void;
}

/** This browser gives pages no access to the frames of a live track, which its name doesn't tell. */
export class NoFrameAccessError extends Error {}

function firstAnswer(worker: Worker): Promise<WatermarkWorkerAnswer> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(
      () => reject(new Error("Watermark worker timed out")),
      WATERMARK_WORKER_TIMEOUT_MS,
    );
    const settle = (end: () => void) => {
      clearTimeout(timer);
      end();
    };
    const once = { once: true };
    worker.addEventListener("message", ({ data }) => settle(() => resolve(data)), once);
    worker.addEventListener(
      "error",
      ({ error, message }) => {
        // An error in the worker's code has a message; a script that can't be loaded has none.
        if (!message) reportMissingModule();
        settle(() => reject(error ?? new Error(message || "Watermark worker error")));
      },
      once,
    );
    worker.addEventListener(
      "messageerror",
      () => settle(() => reject(new Error("Watermark worker message error"))),
      once,
    );
  });
}

/** What the worker is given, and the track it fills where the page itself can make one: on iPhones Chrome can't. */
function openFrames(source: MediaStreamTrack) {
  if (!("MediaStreamTrackGenerator" in globalThis)) {
    return { source: { track: source }, transfer: [source as unknown as Transferable] };
  }
  const { readable } = new trackFrames.MediaStreamTrackProcessor({ track: source });
  const marked = new trackFrames.MediaStreamTrackGenerator({ kind: "video" });
  const { writable } = marked;
  return { source: { readable, writable }, transfer: [readable, writable], marked };
}

interface WatermarkedStreamOptions extends SentMarks {
  track: MediaStreamTrack;
  /** Given when the frames must also be converted to SDR. */
  hdr: HdrSource | undefined;
  browserType: BrowserType;
}

export const sentMarks = ({ bitmap, textLines }: WatermarkMarks): SentMarks => ({
  bitmapWatermark: bitmap,
  textWatermark: textLines,
});

/**
 * A copy of a live video with the marks in its pixels. The frames are drawn in a worker: on the page's own
 * thread each would take up to half of the time until the next.
 */
export async function createWatermarkedStream({
  track,
  browserType,
  hdr,
  ...marks
}: WatermarkedStreamOptions): Promise<WatermarkedStream | null> {
  if (!isWatermarkBrowserSupported(browserType) || track.readyState !== "live") return null;
  const worker = new Worker(new URL("./insertableStream.worker.ts", import.meta.url), {
    type: "module",
    name: "insertableStreamWorker",
  });
  const send = (request: WatermarkWorkerMessage, transfer: Transferable[] = []) =>
    worker.postMessage(request, transfer);
  const copy = track.clone();
  let marked: MediaStreamTrack | undefined;
  const stop = () => {
    copy.stop();
    marked?.stop();
    worker.terminate();
  };
  try {
    const frames = openFrames(copy);
    marked = frames.marked;
    try {
      send({ type: "insertable-stream", ...frames.source, ...marks, hdr }, frames.transfer);
    } catch (cause) {
      throw new NoFrameAccessError("The track can't be handed to a worker", { cause });
    }
    const answer = await firstAnswer(worker);
    if ("error" in answer) {
      throw new (answer.error === "no-frame-access" ? NoFrameAccessError : Error)(answer.error);
    }
    marked ??= answer.track;
    if (!marked) throw new Error("Watermark worker produced no track");
    const stream = new MediaStream([marked]);
    const { isToneMapped } = answer;
    return { stream, isToneMapped, setMarks: (next) => send({ type: "marks", ...sentMarks(next) }), stop };
  } catch (error) {
    stop();
    throw error;
  }
}
