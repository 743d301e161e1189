import { Decoder } from "./decoder";
import { describeWindow } from "./displayWindows";
import type { MediaSource } from "./mediaSource";
import { fitSize, type Picture, type Size } from "./picture";

/** A grab ends when its window changes size; a window that is gone must not start one for every frame. */
const RETRY_MS = 500;

/** The X display, or one window of it. */
export class DisplaySource implements MediaSource {
  onGone?: () => void;
  private decoder: Decoder | undefined;
  private startedFor = "";
  private startedAt = 0;
  private newest: Picture | undefined;

  constructor(private readonly windowId?: number) {}

  picture(limit: Size, fps: number): Picture | undefined {
    const wanted = `${limit.width}x${limit.height}@${fps}`;
    const hasEnded = !this.decoder || this.decoder.isOver;
    const isRetryDue = hasEnded && performance.now() - this.startedAt > RETRY_MS;
    if (this.startedFor !== wanted || isRetryDue) {
      this.startedFor = wanted;
      this.startedAt = performance.now();
      this.start(limit, fps);
    }
    return this.newest;
  }

  samples(): undefined {
    return undefined;
  }

  rest(): void {
    this.decoder?.close();
    this.decoder = undefined;
    this.startedFor = "";
    // The next viewer must not see what the window showed minutes ago.
    this.newest = undefined;
  }

  private start(limit: Size, fps: number): void {
    this.decoder?.close();
    this.decoder = undefined;
    const window = describeWindow(this.windowId);
    if (!window) {
      this.onGone?.();
      return;
    }
    const chosen = this.windowId === undefined ? [] : ["-window_id", String(this.windowId)];
    const input = ["-f", "x11grab", "-framerate", String(fps), ...chosen, "-i", process.env.DISPLAY ?? ""];
    this.decoder = new Decoder(input, fitSize(window, limit), []);
    this.decoder.follow((picture) => {
      this.newest = picture;
    });
  }
}
