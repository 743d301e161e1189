import { isFiniteNumber } from "../../lib/numbers";
import type { ControlEffect, PlaybackEngineCommand } from "../engine/reducer/engineState";
import { engineActionOf } from "../sync/extrapolation";
import type { PlayerAdapter } from "../sync/playerAdapter";
import { serverNow } from "../sync/serverClock";

/** Where a room's real-time file stands when this page begins to follow it. */
export interface WebrtcFileSeed {
  roomId: string;
  /** Seconds, like the duration. */
  currentTime: number;
  duration: number;
  isPlaying: boolean;
  isLooping?: boolean;
  /** A `PlaybackCommand`. */
  lastAction?: string;
  /** Server time. */
  updatedAt?: number;
}

/** Connects the controller of a real-time file to the room's record and to the video's frame times. */
export class WebrtcFilePort {
  private hydrateCb: ((command: PlaybackEngineCommand) => void) | null = null;
  private recordControl: ((effect: ControlEffect) => void) | null = null;
  private player: Pick<PlayerAdapter, "snapshot"> | null = null;
  private disposed = false;

  constructor(
    readonly roomId: string,
    private readonly readBestPTS: (roomId: string) => number | null,
  ) {}

  /** Reads the file time from this player, and without one from what is known of the room. */
  setPlayer(player: Pick<PlayerAdapter, "snapshot"> | null): void {
    this.player = player;
  }

  setRecordControl(recordControl: ((effect: ControlEffect) => void) | null): void {
    this.recordControl = recordControl;
  }

  sendControl(effect: ControlEffect): void {
    if (!this.disposed) this.recordControl?.(effect);
  }

  onSeed(callback: (command: PlaybackEngineCommand) => void): void {
    this.hydrateCb = callback;
  }

  ingestSeed(seed: WebrtcFileSeed | null): void {
    if (this.disposed) return;
    if (!seed) this.hydrateCb?.({ t: "hydrate", snapshot: null });
    if (seed?.roomId !== this.roomId) return;
    this.hydrateCb?.({
      t: "hydrate",
      snapshot: {
        intent: { play: seed.isPlaying, loop: seed.isLooping ?? false },
        mode: { pipe: "webrtc" },
        media: { duration: seed.duration, live: false },
        videoTime: seed.currentTime,
        updatedAt: seed.updatedAt ?? serverNow(),
        hlsReady: true,
        action: engineActionOf(seed.lastAction),
      },
    });
  }

  /** The file time of the frame on screen. */
  readPTS(): { t: "frame"; pts: number } | null {
    if (this.disposed) return null;
    const pts = this.player ? this.player.snapshot().currentTime : this.readBestPTS(this.roomId);
    return isFiniteNumber(pts) ? { t: "frame", pts } : null;
  }

  dispose(): void {
    this.disposed = true;
    this.hydrateCb = null;
    this.recordControl = null;
  }
}
