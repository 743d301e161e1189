/*
 * Presents a browser page, driven over the DevTools pipe, as an Electron window. Bounds, state and
 * visibility are kept here and answered at once, while the commands that apply them wait for the
 * page. The first window takes the page that the browser opens at its start; later ones create a
 * target of their own. `close` asks the application's listeners first, and the window ends in
 * `destroy`, also when its page detaches by itself.
 */
import { EventEmitter } from "node:events";
import type { BrowserWindowConstructorOptions, LoadFileOptions, Rectangle } from "electron";
import { observer } from "../app/observer";
import { mayGoOn } from "../app/preventable";
import { browser } from "../browser/browser";
import type { PageTarget } from "../browser/chromium";
import { openWindows } from "./openWindows";
import { startPage } from "./startPage";
import { WebContents } from "./webContents";

type WindowState = "normal" | "minimized" | "maximized" | "fullscreen";

const DEFAULT_SIZE = { width: 800, height: 600 };
/**
 * Shared by all windows and not reset when one closes, so a single window in the life of the
 * process takes the browser's first page.
 */
let firstPageIsTaken = false;

/**
 * Creates a target and attaches to it. With `flatten`, the messages of the page travel over the
 * same pipe and are told apart by the session id.
 */
async function openPage(options: BrowserWindowConstructorOptions): Promise<PageTarget> {
  const chromium = await browser.ready();
  const opened = await chromium.pipe.browser.send("Target.createTarget", {
    url: startPage(options),
    newWindow: true,
  });
  const { sessionId } = await chromium.pipe.browser.send("Target.attachToTarget", {
    targetId: opened.targetId,
    flatten: true,
  });
  return { targetId: opened.targetId, sessionId, session: chromium.pipe.session(sessionId) };
}

export class BrowserWindow extends EventEmitter {
  static getAllWindows(): BrowserWindow[] {
    return openWindows.all();
  }

  readonly webContents: WebContents;
  readonly id: number;
  private readonly target: Promise<PageTarget>;
  private bounds: Rectangle;
  private readonly smallest: [number, number];
  /**
   * Zero stands for no maximum, in width and height separately.
   */
  private largest: [number, number];
  private state: WindowState = "normal";
  private visible: boolean;
  private destroyed = false;

  constructor(options: BrowserWindowConstructorOptions = {}) {
    super();
    const { x = 0, y = 0, width = DEFAULT_SIZE.width, height = DEFAULT_SIZE.height } = options;
    this.bounds = { x, y, width, height };
    this.smallest = [options.minWidth ?? 0, options.minHeight ?? 0];
    this.largest = [options.maxWidth ?? 0, options.maxHeight ?? 0];
    this.visible = options.show ?? true;
    if (options.webPreferences?.backgroundThrottling === false) {
      browser.setSwitch("disable-background-timer-throttling");
      browser.setSwitch("disable-renderer-backgrounding");
      browser.setSwitch("disable-backgrounding-occluded-windows");
    }
    if (firstPageIsTaken) this.target = openPage(options);
    else {
      firstPageIsTaken = true;
      browser.setSwitch("window-size", `${width},${height}`);
      browser.setSwitch("app", startPage(options));
      // Switches can follow until the application has finished with this turn.
      this.target = Promise.resolve().then(() => browser.firstPage());
    }
    // The callback lets a close by the window's frame, which only the page hears of, reach the
    // `close` listeners of this window.
    this.webContents = new WebContents(this.target, options.webPreferences ?? {}, () => this.mayClose());
    this.id = this.webContents.id;
    openWindows.add(this);
    this.follow();
  }

  private follow(): void {
    this.target.then(
      async ({ sessionId }) => {
        const { pipe, debuggingUrl } = await browser.ready();
        // The browser's session tells of every page that detaches, so the id has to match before
        // this window goes.
        pipe.browser.on("Target.detachedFromTarget", (event) => {
          if (event.sessionId === sessionId) this.destroy();
        });
        observer.report({ event: "windowOpened", debuggingUrl: await debuggingUrl });
      },
      () => this.destroy(),
    );
    this.webContents.on("enter-html-full-screen", () => this.changeState("fullscreen"));
    this.webContents.on("leave-html-full-screen", () => this.changeState("normal"));
    this.webContents.on("visibility-changed", () => void this.readState());
  }

  loadURL(url: string): Promise<void> {
    return this.webContents.loadURL(url);
  }

  loadFile(path: string, options?: LoadFileOptions): Promise<void> {
    return this.webContents.loadFile(path, options);
  }

  isDestroyed(): boolean {
    return this.destroyed;
  }

  isVisible(): boolean {
    return this.visible && this.state !== "minimized";
  }

  isMinimized(): boolean {
    return this.state === "minimized";
  }

  isFullScreen(): boolean {
    return this.state === "fullscreen";
  }

  show(): void {
    const wasVisible = this.visible;
    this.visible = true;
    if (!wasVisible) this.emit("show");
    this.focus();
  }

  /**
   * DevTools has no hidden state for a window, so minimising takes its place. `state` is not set
   * here, and no `minimize` is emitted by this method.
   */
  hide(): void {
    if (!this.visible) return;
    this.visible = false;
    this.place({ windowState: "minimized" });
    this.emit("hide");
  }

  minimize(): void {
    this.place({ windowState: "minimized" });
    this.changeState("minimized");
  }

  restore(): void {
    this.place({ windowState: "normal" });
    this.changeState("normal");
  }

  focus(): void {
    // Bringing the page to the front would uncover a window that the application has hidden.
    if (!this.visible) return;
    this.webContents.run((session) => session.send("Page.bringToFront"));
    observer.report({ event: "focused" });
    this.emit("focus");
  }

  getBounds(): Rectangle {
    // A copy, so that a caller who changes the result does not change the kept bounds.
    return { ...this.bounds };
  }

  setBounds(bounds: Partial<Rectangle>): void {
    const wanted = { ...this.bounds, ...bounds };
    // The browser does not report it when a person moves the window. Passing the known position back must not
    // undo that move.
    const moves = wanted.x !== this.bounds.x || wanted.y !== this.bounds.y;
    // The limited size is what is kept, so `getBounds` gives it at once: with a minimum width of
    // 400, a wanted 300 is stored as 400.
    this.bounds = { ...wanted, ...this.withinLimits(wanted.width, wanted.height) };
    const { x: left, y: top, width, height } = this.bounds;
    this.place({ ...(moves ? { left, top } : {}), width, height });
  }

  setSize(width: number, height: number): void {
    this.setBounds({ width, height });
  }

  setMaximumSize(width: number, height: number): void {
    this.largest = [width, height];
  }

  /** The frame shows the title of the page, which the application sets too. */
  setTitle(): void {}

  /** Linux can't leave a window out of a capture. */
  setContentProtection(): void {}

  /** Asks the application; true when the window may go. */
  mayClose(): boolean {
    return this.destroyed || mayGoOn(this, "close");
  }

  close(): void {
    if (this.mayClose()) this.destroy();
  }

  destroy(): void {
    if (this.destroyed) return;
    // Set before anything else, because closing the target detaches its session, and that calls
    // this method again.
    this.destroyed = true;
    this.target
      .then(async ({ targetId }) => {
        const { pipe } = await browser.ready();
        await pipe.browser.send("Target.closeTarget", { targetId });
      })
      // Often the page is gone already, and this window only follows.
      .catch(() => {});
    this.webContents.markDestroyed();
    this.emit("closed");
    // Removed only after `closed` has gone out, so the window's own listeners run before the one
    // for the last closed window.
    openWindows.remove(this);
  }

  private withinLimits(width: number, height: number): { width: number; height: number } {
    // The minimum is applied last and wins over a smaller maximum: with a minimum of 300 and a
    // maximum of 200, 250 is first cut to 200 and then raised to 300.
    const limit = (value: number, least: number, most: number): number =>
      Math.max(least, most > 0 ? Math.min(value, most) : value);
    return {
      width: limit(width, this.smallest[0], this.largest[0]),
      height: limit(height, this.smallest[1], this.largest[1]),
    };
  }

  /**
   * Waits for both the target and the browser, so it can be called before either is there. The id
   * is asked for anew at each use.
   */
  private async windowId(): Promise<{
    windowId: number;
    pipe: Awaited<ReturnType<typeof browser.ready>>["pipe"];
  }> {
    const [{ targetId }, { pipe }] = await Promise.all([this.target, browser.ready()]);
    const { windowId } = await pipe.browser.send("Browser.getWindowForTarget", { targetId });
    return { windowId, pipe };
  }

  private place(bounds: {
    left?: number;
    top?: number;
    width?: number;
    height?: number;
    windowState?: WindowState;
  }): void {
    // Nothing waits for the result: `run` logs a failure, and the kept bounds and state stay as
    // the caller has set them.
    this.webContents.run(async () => {
      const { windowId, pipe } = await this.windowId();
      await pipe.browser.send("Browser.setWindowBounds", { windowId, bounds });
    });
  }

  /**
   * Repeating a state emits nothing, so a minimise asked for here and later read back from the
   * browser is announced once. One change can emit two events: from fullscreen to minimised,
   * `leave-full-screen` comes first and `minimize` second.
   */
  private changeState(state: WindowState): void {
    const former = this.state;
    if (state === former) return;
    this.state = state;
    if (state === "fullscreen") this.emit("enter-full-screen");
    if (former === "fullscreen") this.emit("leave-full-screen");
    if (state === "minimized") this.emit("minimize");
    if (former === "minimized") this.emit("restore");
  }

  /** A person can minimise or restore the window by its frame. */
  private async readState(): Promise<void> {
    try {
      const { windowId, pipe } = await this.windowId();
      const { bounds } = await pipe.browser.send("Browser.getWindowBounds", { windowId });
      this.changeState(bounds.windowState ?? "normal");
    } catch {
      // The window went away meanwhile.
    }
  }
}

// Goes through `close`, so listeners can still refuse. A Set keeps the order of insertion, so the
// first window is the oldest one open; without windows nothing happens.
observer.on("closeWindow", () => openWindows.all()[0]?.close());
