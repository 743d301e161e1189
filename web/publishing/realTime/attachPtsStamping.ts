import { frameCenterFromTime, frameIndexAt, frameIndexFloor } from "../../playback/sync/frameMath";
import { normalizeFps } from "../../webrtc/frames/ptsTrailer";
import type { DrawnTime } from "../filePlayer/framePath";
import { probeMp4FrameRate } from "../filePlayer/probeMp4FrameRate";
import type { WebFilePlayer } from "../filePlayer/webFilePlayer";
import { type InstalledPtsTrailer, installPtsTrailer } from "../stamping/installPtsTrailer";
import { senderOf } from "./senderSettings";

export interface PtsStampingHandle {
  mode: InstalledPtsTrailer["mode"];
  /** 0 when unknown. */
  fps(): number;
  active(): boolean;
  /** The number of the file frame that is being published. */
  currentFrame(): number | null;
  /** Where to pause so that the frame holding `time` is shown. */
  exactTarget(time: number): number | null;
  dispose(): void;
}

export interface PtsStampingOptions {
  pc: RTCPeerConnection | null;
  player: Pick<WebFilePlayer, "fileFps" | "setDrawPort" | "setFrameDrawnListener" | "currentDrawnTime">;
  /** Is probed when nobody knows its frame rate. */
  file?: File;
  /** For a player that doesn't know it. */
  fps?: number;
  probeFps?: typeof probeMp4FrameRate;
  install?: typeof installPtsTrailer;
}

/** An element's time falls anywhere inside a frame, and is snapped to that frame's start. */
export function stampTimeForDraw(time: number, kind: DrawnTime["kind"], fps: number): number {
  const index = kind === "pts" ? null : frameIndexFloor(time, fps);
  return index === null ? time : index / fps;
}

/** Connects a loaded player, which knows what it has drawn, to the stamper on the video sender. */
export function attachPtsStamping({
  pc,
  player,
  file,
  fps: knownFps = 0,
  install = installPtsTrailer,
  probeFps = probeMp4FrameRate,
}: PtsStampingOptions): PtsStampingHandle {
  let fps = normalizeFps(player.fileFps || knownFps);
  const trailer = install(senderOf(pc, "video"), { fps });
  const port = trailer.drawPort();
  const usesDrawPort = port !== null && player.setDrawPort(port);
  if (!usesDrawPort) port?.close();
  const usesListener = trailer.mode !== "none" && !usesDrawPort;
  let lastStamped: number | null = null;
  let isDisposed = false;

  if (usesListener) {
    player.setFrameDrawnListener(({ wallMs, time, kind }) => {
      if (!Number.isFinite(time) || time < 0) return;
      const pts = stampTimeForDraw(time, kind, fps);
      if (pts === lastStamped) return;
      lastStamped = pts;
      trailer.noteDraw(wallMs, pts);
    });
  }

  if (trailer.mode !== "none" && fps === 0 && file) {
    const take = (found: number) => {
      if (isDisposed || found <= 0) return;
      fps = normalizeFps(found);
      trailer.setFps(fps);
    };
    // It may have been moved since the player opened it.
    probeFps(file).then(take, (error: unknown) => {
      console.warn("[attachPtsStamping] The frame rate stays unknown:", error);
    });
  }

  return {
    mode: trailer.mode,
    fps: () => fps,
    active: () => !isDisposed && trailer.mode !== "none",
    currentFrame() {
      const { time, kind } = player.currentDrawnTime();
      return kind === "pts" ? frameIndexAt(time, fps) : frameIndexFloor(time, fps);
    },
    exactTarget: (time) => frameCenterFromTime(time, fps),
    dispose() {
      if (isDisposed) return;
      isDisposed = true;
      if (usesListener) player.setFrameDrawnListener(null);
      trailer.dispose();
    },
  };
}
