import { Decoder } from "./decoder";
import { type DisplayWindow, describeWindow, describeWindowLater, grabArguments } from "./displayWindows";
import type { MediaSource } from "./mediaSource";
import { blackFrame, fitSize, type Picture, type Size } from "./picture";

/** How often the window's size, position and visibility are checked. */
const CHECK_INTERVAL_MS = 500;
/** A frame is repeated for this long at most: viewers must not take an old frame for a live one. */
const FRAME_LIFE_MS = 1_000;

/** The X display, or one window of it. */
export class DisplaySource implements MediaSource {
  onGone?: () => void;
  onResize?: (size: Size) => void;
  private decoder: Decoder | undefined;
  private output = "";
  private grab = "";
  private timer: NodeJS.Timeout | undefined;
  private newest: Picture | undefined;
  private newestAt = 0;

  constructor(private readonly windowId?: number) {}

  get isInterrupted(): boolean {
    return this.output !== "" && performance.now() - this.newestAt > FRAME_LIFE_MS;
  }

  picture(limit: Size, fps: number): Picture | undefined {
    const output = `${limit.width}x${limit.height}@${fps}`;
    if (this.output !== output) {
      if (this.output === "") this.newestAt = performance.now();
      this.stop();
      this.output = output;
      this.follow(describeWindow(this.windowId), limit, fps);
    }
    return this.newest;
  }

  samples(): undefined {
    return undefined;
  }

  rest(): void {
    this.stop();
    // The next viewer must not see what the window showed minutes ago.
    this.newest = undefined;
  }

  private stop(): void {
    clearTimeout(this.timer);
    this.decoder?.close();
    this.timer = this.decoder = undefined;
    this.output = this.grab = "";
  }

  /** A grab keeps the area it started with, and ends when that is no longer all on the screen. */
  private follow(window: DisplayWindow | undefined, limit: Size, fps: number): void {
    // Before `onGone`, whose owner ends the checks with `rest`.
    const timer = setTimeout(async () => {
      const next = await describeWindowLater(this.windowId);
      if (this.timer === timer) this.follow(next, limit, fps);
    }, CHECK_INTERVAL_MS).unref();
    this.timer = timer;
    if (!window) {
      this.onGone?.();
      return;
    }

    const grab = grabArguments(window);
    const description = JSON.stringify(grab ?? "hidden");
    if (description === this.grab && !this.decoder?.isOver) return;
    this.grab = description;
    this.decoder?.close();
    this.decoder = undefined;
    this.onResize?.(window);
    const size = fitSize(window, limit);
    if (!grab) {
      // Whoever minimises a window wants it out of sight, also under the viewers' spinner.
      this.show(blackFrame(size));
      return;
    }
    this.decoder = new Decoder(["-framerate", String(fps), ...grab.input], size, grab.filters);
    this.decoder.follow((picture) => this.show(picture));
  }

  private show(picture: Picture): void {
    this.newest = picture;
    this.newestAt = performance.now();
  }
}
