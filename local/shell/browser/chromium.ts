import { type ChildProcess, spawn } from "node:child_process";
import { mkdirSync, readFileSync, statfsSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { DevToolsPipe, type DevToolsSession } from "./devToolsPipe";
import { findChromium } from "./findChromium";

export interface PageTarget {
  targetId: string;
  sessionId: string;
  session: DevToolsSession;
}

export interface ChromiumOptions {
  switches: string[];
  profileDir: string;
  headless: boolean;
  /** Opens a second way in, on localhost only. */
  debuggingPort?: string;
}

const CLOSE_WITHIN_MS = 3_000;

const STEADY_SWITCHES = [
  "--remote-debugging-pipe",
  "--no-first-run",
  "--no-default-browser-check",
  "--disable-background-networking",
  // The application decides when a failed page is tried again.
  "--disable-auto-reload",
  "--disable-component-update",
  "--disable-default-apps",
  "--disable-extensions",
  "--disable-sync",
  "--disable-breakpad",
  "--disable-quic",
  "--password-store=basic",
  "--hide-crash-restore-bubble",
  "--autoplay-policy=no-user-gesture-required",
  // Without a graphics card there is no WebGL otherwise, and protected video asks for graphics acceleration.
  "--enable-unsafe-swiftshader",
];

/** The browser captures the first source with this in its title; the whole screen always has it. */
export const CHOSEN_TITLE = "Entire screen";

/** Without a screen there is nothing to capture but the browser's own test pattern. */
const HEADLESS_SWITCHES = [
  "--headless=new",
  "--use-fake-ui-for-media-stream",
  "--use-fake-device-for-media-stream",
];

/** An application's page may use what a browser would ask its person for. */
const GRANTED_PERMISSIONS = ["camera", "microphone", "notifications", "clipboard-read", "clipboard-write"];

const ENOUGH_SHARED_MEMORY = 512 * 1024 * 1024;

/** Containers often have next to none, and a page crashes when it is full. */
export function lacksSharedMemory(): boolean {
  if (process.platform !== "linux") return false;
  try {
    const { blocks, bsize } = statfsSync("/dev/shm");
    return blocks * bsize < ENOUGH_SHARED_MEMORY;
  } catch {
    return true;
  }
}

/** An application's window doesn't offer to save passwords. The browser has no switch for that. */
function turnOffPasswordManager(profileDir: string): void {
  const file = join(profileDir, "Default", "Preferences");
  let preferences: Record<string, unknown> = {};
  try {
    preferences = JSON.parse(readFileSync(file, "utf8"));
  } catch {
    // A new profile.
  }
  if (preferences.credentials_enable_service === false) return;
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, JSON.stringify({ ...preferences, credentials_enable_service: false }));
}

/** One running Chromium with one window, driven over a pipe; it ends by itself when this process does. */
export class Chromium {
  readonly exited: Promise<void>;
  readonly firstPage: Promise<PageTarget>;
  readonly userAgent: Promise<string>;
  readonly debuggingUrl: Promise<string | undefined>;
  readonly pipe: DevToolsPipe;
  private readonly process: ChildProcess;

  constructor({ switches, profileDir, headless, debuggingPort }: ChromiumOptions) {
    turnOffPasswordManager(profileDir);
    this.process = spawn(
      findChromium(),
      [
        ...STEADY_SWITCHES,
        `--user-data-dir=${profileDir}`,
        ...(headless ? HEADLESS_SWITCHES : [`--auto-select-desktop-capture-source=${CHOSEN_TITLE}`]),
        ...(debuggingPort === undefined ? [] : [`--remote-debugging-port=${debuggingPort}`]),
        // Chromium refuses its sandbox to root.
        ...(process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : []),
        ...(lacksSharedMemory() ? ["--disable-dev-shm-usage"] : []),
        ...switches,
      ],
      // A group of its own: Ctrl+C in the terminal must reach the application first.
      { stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"], detached: true },
    );
    const [, , errors, input, output] = this.process.stdio;
    this.pipe = new DevToolsPipe(input as Writable, output as Readable);
    this.exited = new Promise((resolve, reject) => {
      // Its other processes end a little later, and write to the profile until then: they hold its output.
      this.process.once("close", () => resolve());
      this.process.once("error", reject);
    });
    this.debuggingUrl =
      debuggingPort === undefined ? Promise.resolve(undefined) : readDebuggingUrl(errors as Readable);
    (errors as Readable).resume();

    const { browser } = this.pipe;
    for (const name of GRANTED_PERMISSIONS) {
      const permission = { name, ...(name === "clipboard-write" && { allowWithoutSanitization: true }) };
      browser.send("Browser.setPermission", { permission, setting: "granted" }).catch(() => {});
    }
    this.userAgent = browser.send("Browser.getVersion").then(({ userAgent }) => userAgent);
    this.firstPage = this.findFirstPage();
    // A browser that goes down early is reported by `exited`.
    for (const promise of [this.userAgent, this.firstPage]) promise.catch(() => {});
  }

  private async findFirstPage(): Promise<PageTarget> {
    const { browser } = this.pipe;
    const found = new Promise<PageTarget>((resolve) => {
      browser.once("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
        const { targetId } = targetInfo;
        resolve({ targetId, sessionId, session: this.pipe.session(sessionId) });
      });
    });
    await browser.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: false,
      flatten: true,
      filter: [{ type: "page" }],
    });
    return found;
  }

  async close(): Promise<void> {
    const limit = setTimeout(() => this.kill(), CLOSE_WITHIN_MS);
    // Asked to close, it writes cookies and storage to the disk first.
    this.pipe.browser.send("Browser.close").catch(() => {});
    await this.exited;
    clearTimeout(limit);
  }

  private kill(): void {
    try {
      if (this.process.pid) process.kill(-this.process.pid, "SIGKILL");
    } catch {
      // Gone in the meantime.
    }
  }
}

function readDebuggingUrl(errors: Readable): Promise<string> {
  return new Promise((resolve) => {
    let text = "";
    errors.on("data", (chunk: Buffer) => {
      text = text.slice(-500) + chunk.toString();
      const address = /DevTools listening on ws:\/\/([^/\s]+)\//.exec(text)?.[1];
      if (address) resolve(`http://${address}`);
    });
  });
}
