import { readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { firstUserData, mainScript } from "../app/appFacts";
import { Chromium, type PageTarget } from "./chromium";

/**
 * The application names some of the browser's switches only while it starts, yet waiting for them would
 * delay the window. So the browser starts at once with those of the last run, and again if they changed.
 */
const memoryFile = join(dirname(mainScript), "browser-switches.json");

function recall(): string[] | undefined {
  try {
    return JSON.parse(readFileSync(memoryFile, "utf8")) as string[];
  } catch {
    return undefined;
  }
}

function remember(switches: string[]): void {
  try {
    writeFileSync(memoryFile, JSON.stringify(switches));
  } catch {
    // Read-only installations start a little slower.
  }
}

const hasDisplay = Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

class ApplicationBrowser {
  readonly headless = process.env.DESKTOP_HEADLESS === "1" || !hasDisplay;
  private readonly wanted = new Map<string, string | undefined>();
  private running: Chromium | undefined;
  private runningWith = "";
  private settled: Promise<Chromium> | undefined;
  private readonly endListeners = new Set<() => void>();
  private userAgent = "";
  private isClosing = false;

  startEarly(): void {
    const switches = recall();
    if (switches) this.start(switches);
  }

  /** Takes effect for the first page and everything after it. */
  setSwitch(name: string, value?: string): void {
    this.wanted.set(name, value);
  }

  /** The browser with every switch that the application asked for until now. */
  ready(): Promise<Chromium> {
    this.settled ??= this.settle();
    return this.settled;
  }

  async firstPage(): Promise<PageTarget> {
    return (await this.ready()).firstPage;
  }

  get currentUserAgent(): string {
    return this.userAgent;
  }

  onEnd(listener: () => void): void {
    this.endListeners.add(listener);
  }

  async close(): Promise<void> {
    this.isClosing = true;
    await this.running?.close();
  }

  private start(switches: string[]): Chromium {
    this.runningWith = JSON.stringify(switches);
    this.running = new Chromium({
      switches,
      profileDir: join(firstUserData, "browser"),
      headless: this.headless,
      debuggingPort: process.env.DESKTOP_DEBUGGING_PORT,
    });
    // Reported by `settle`, which every use of the browser goes through.
    this.running.exited.catch(() => {});
    return this.running;
  }

  private async settle(): Promise<Chromium> {
    const switches = [...this.wanted].map(
      ([name, value]) => `--${name}${value === undefined ? "" : `=${value}`}`,
    );
    let chromium = this.running;
    if (!chromium || this.runningWith !== JSON.stringify(switches)) {
      await chromium?.close();
      // The application can end meanwhile, and would leave another browser behind.
      if (this.isClosing) throw new Error("The application has ended");
      chromium = this.start(switches);
      remember(switches);
    }
    chromium.userAgent.then(
      (userAgent) => {
        this.userAgent = userAgent;
      },
      () => {},
    );
    const onEnd = (error?: Error): void => {
      if (error) console.error(error.message);
      if (!this.isClosing) for (const listener of this.endListeners) listener();
    };
    chromium.exited.then(() => onEnd(), onEnd);
    return chromium;
  }
}

export const browser = new ApplicationBrowser();
