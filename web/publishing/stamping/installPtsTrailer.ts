import { normalizeFps } from "../../webrtc/frames/ptsTrailer";
import { wallNowMs } from "../wallClock";
import { type EncodedStreams, type PtsSendWorkerMessage, PtsTrailerWriter } from "./ptsTrailerWriter";

export interface InstalledPtsTrailer {
  mode: "script-transform" | "encoded-streams" | "none";
  noteDraw(wallMs: number, pts: number): void;
  /** A port on which another worker can report its writes without passing through the page. */
  drawPort(): MessagePort | null;
  /** For a frame rate that becomes known after the install. */
  setFps(fps: number): void;
  dispose(): void;
}

type Sender = RTCRtpSender & { createEncodedStreams?(): EncodedStreams };

const INERT: InstalledPtsTrailer = {
  mode: "none",
  noteDraw() {},
  drawPort: () => null,
  setFps() {},
  dispose() {},
};

/** Stamps a video sender's frames with their file time, where the browser gives access to encoded frames. */
export function installPtsTrailer(sender: Sender | undefined, { fps }: { fps: number }): InstalledPtsTrailer {
  if (sender?.track?.kind !== "video") return INERT;
  const canTransform = typeof RTCRtpScriptTransform !== "undefined";
  try {
    if (canTransform) return installInWorker(sender, normalizeFps(fps));
    const streams = sender.createEncodedStreams?.();
    return streams ? installInThread(streams, normalizeFps(fps)) : INERT;
  } catch (error) {
    console.warn(
      `[ptsTrailer] ${canTransform ? "script-transform" : "encoded-streams"} install failed:`,
      error,
    );
    return INERT;
  }
}

function installInWorker(sender: RTCRtpSender, fps: number): InstalledPtsTrailer {
  const worker = new Worker(new URL("../workers/ptsTrailerSend.worker.ts", import.meta.url), {
    type: "module",
    name: "ptsTrailerSendWorker",
  });
  const post = (message: PtsSendWorkerMessage, transfer: Transferable[] = []) =>
    worker.postMessage(message, transfer);
  const dispose = () => {
    try {
      sender.transform = null;
    } catch {
      // The sender's connection is closed.
    }
    worker.terminate();
  };
  try {
    sender.transform = new RTCRtpScriptTransform(worker, { fps });
  } catch (error) {
    worker.terminate();
    throw error;
  }
  // Without its worker the transform would hold every frame back.
  worker.onerror = dispose;
  return {
    mode: "script-transform",
    noteDraw: (wallMs, pts) => post({ type: "draw", wallMs, pts }),
    drawPort() {
      const { port1, port2 } = new MessageChannel();
      post({ type: "draw-port", port: port1 }, [port1]);
      return port2;
    },
    setFps: (late) => post({ type: "fps", fps: normalizeFps(late) }),
    dispose,
  };
}

function installInThread(streams: EncodedStreams, fps: number): InstalledPtsTrailer {
  const writer = new PtsTrailerWriter(fps);
  void writer.pipe(streams);
  return {
    ...INERT,
    mode: "encoded-streams",
    noteDraw: (wallMs, pts) => writer.stamper.noteDraw(wallMs, pts, wallNowMs()),
    setFps(late) {
      writer.fps = normalizeFps(late);
    },
  };
}
