import { type ChildProcess, spawn } from "node:child_process";
import { EventEmitter, once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { createServer, type Server, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { buildEngine } from "../build/buildEngine";
import { buildForHost, developmentSettings } from "../build/buildForHost";
import {
  type Gesture,
  OBSERVER_VARIABLE,
  type Observation,
  PERSON_VARIABLE,
  readMessages,
  TEMPORARY_VARIABLE,
} from "./app/observer";

export interface DesktopOptions {
  startUrl: string;
  /** Kept after the end; without it the application gets a folder that goes with it. */
  userDataDir?: string;
  args?: string[];
  env?: Record<string, string>;
  /** By default a window opens where there is a display. */
  headless?: boolean;
  /** A person uses it: links open in their browser, and their browser's links open here. */
  forPerson?: boolean;
  /** Another application than the project's own. */
  mainScript?: string;
  /** A local package to start, in place of a development run. */
  installedFile?: string;
}

/** Longer than the application's own five seconds for a page that does not answer its closing. */
const STOP_WITHIN_MS = 8_000;

const KEPT_OUTPUT = 64 * 1024;

const BLANK_PAGES = new Set(["about:", "data:"]);

type Observed = { [Name in Observation["event"]]: [Extract<Observation, { event: Name }>] };

/** One start of the desktop application, seen from outside. */
export class Desktop {
  readonly exited: Promise<number | null>;
  private readonly external: string[] = [];
  private focusCount = 0;
  private output = "";
  private readonly events = new EventEmitter<Observed>();
  private readonly sockets = new Set<Socket>();
  private address: string | undefined;
  private latestPid: number | undefined;
  private stopping: Promise<void> | undefined;

  constructor(
    readonly process: ChildProcess,
    readonly userDataDir: string,
    private readonly observerServer: Server,
    private readonly temporaryFolder: string,
  ) {
    this.exited = once(process, "exit").then(([code]) => code as number | null);
    for (const stream of [process.stdout, process.stderr]) {
      stream?.setEncoding("utf8").on("data", (text: string) => {
        this.output = (this.output + text).slice(-KEPT_OUTPUT);
      });
    }
    observerServer.on("connection", (socket) => this.observe(socket));
    this.events.on("started", ({ pid }) => {
      this.latestPid = pid;
      this.address = undefined;
    });
    this.events.on("windowOpened", ({ debuggingUrl }) => {
      this.address = debuggingUrl;
    });
    this.events.on("openedExternally", ({ url }) => this.external.push(url));
    this.events.on("focused", () => {
      this.focusCount += 1;
    });
  }

  /** For Playwright's `connectOverCDP(URL, { isLocal: true })`; changes when the application restarts. */
  get debuggingUrl(): string {
    if (!this.address) throw new Error("The desktop application has no window");
    return this.address;
  }

  /** URLs that the application gave the system's browser, oldest first. */
  get openedExternally(): readonly string[] {
    return this.external;
  }

  /** How often a window was brought forward. */
  get timesFocused(): number {
    return this.focusCount;
  }

  /** The newest part of what the application wrote to its console. */
  get log(): string {
    return this.output;
  }

  on<Name extends Observation["event"]>(
    name: Name,
    listener: (observation: Observed[Name][0]) => void,
  ): void {
    this.events.on(name, listener as never);
  }

  /** The next thing of this kind that the application does. */
  async next<Name extends Observation["event"]>(name: Name): Promise<Observed[Name][0]> {
    const [observation] = (await once(this.events, name)) as Observed[Name];
    return observation;
  }

  /** Does what a person does at the window's frame, in menus and in system dialogs. */
  gesture(gesture: Gesture): void {
    for (const socket of this.sockets) socket.write(`${JSON.stringify(gesture)}\n`);
  }

  /** The main window's page. */
  async page(): Promise<Page> {
    const { chromium } = await import("playwright-core");
    const browser = await chromium.connectOverCDP(this.debuggingUrl, { isLocal: true });
    const [page] = browser.contexts()[0]?.pages() ?? [];
    if (!page) throw new Error("The desktop application shows no page");
    // Until the application has opened its URL, that would take the place of whatever is opened here.
    await page.waitForURL(({ protocol }) => !BLANK_PAGES.has(protocol), { waitUntil: "commit" });
    return page;
  }

  /** Quits the application like a person who closes it, and removes what it leaves. */
  stop(): Promise<void> {
    this.stopping ??= this.end();
    return this.stopping;
  }

  private async end(): Promise<void> {
    const connections = [...this.sockets];
    if (connections.length > 0 || this.process.exitCode === null) {
      const closed = Promise.all([this.exited, ...connections.map((socket) => once(socket, "close"))]);
      this.signal("SIGTERM");
      const limit = setTimeout(() => this.signal("SIGKILL"), STOP_WITHIN_MS);
      await closed;
      clearTimeout(limit);
    }
    this.observerServer.close();
    await removeFolder(this.temporaryFolder);
  }

  private signal(name: NodeJS.Signals): void {
    try {
      // The application can have restarted itself as another process.
      if (this.latestPid) process.kill(this.latestPid, name);
      else this.process.kill(name);
    } catch {
      // It ended by itself.
    }
  }

  private observe(socket: Socket): void {
    this.sockets.add(socket);
    readMessages<Observation>(socket, (observation) =>
      this.events.emit(observation.event, observation as never),
    );
    socket.on("close", () => this.sockets.delete(socket));
  }
}

/** A browser that was killed may still write to its profile for a moment. */
function removeFolder(folder: string): Promise<void> {
  return rm(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
}

/** The environment of this process wins where a person uses the application. A test must not depend on it. */
export function withOwnSettings(
  { forPerson }: Pick<DesktopOptions, "forPerson">,
  settings: Record<string, string>,
): NodeJS.ProcessEnv {
  return forPerson ? { ...settings, ...process.env } : { ...process.env, ...settings };
}

/**
 * Starts the desktop application on Chromium. Resolves when its window is open, or when it has ended:
 * a second start in one user-data folder only wakes the first.
 */
export async function launchDesktop(options: DesktopOptions): Promise<Desktop> {
  const given = options.installedFile ?? options.mainScript;
  const [script, engineModule] = given ? [given, ""] : await Promise.all([buildForHost(), buildEngine()]);
  const program = options.installedFile ? "sh" : process.execPath;
  const temporaryFolder = await mkdtemp(join(tmpdir(), "desktop-"));
  const userDataDir = options.userDataDir ?? join(temporaryFolder, "user-data");
  const observerPath = join(temporaryFolder, "observer.sock");
  const server = createServer().listen(observerPath);
  await once(server, "listening");
  const child = spawn(program, [script, ...(options.args ?? [])], {
    stdio: ["ignore", "pipe", "pipe"],
    env: {
      ...developmentSettings,
      ...withOwnSettings(options, {
        DESKTOP_START_URL: options.startUrl,
        DESKTOP_USER_DATA: userDataDir,
        DESKTOP_ENGINE_MODULE: engineModule,
        ...(options.headless === undefined ? {} : { DESKTOP_HEADLESS: options.headless ? "1" : "0" }),
      }),
      [OBSERVER_VARIABLE]: observerPath,
      [TEMPORARY_VARIABLE]: temporaryFolder,
      // Through the port every program on this machine could act as the person who is signed in.
      ...(options.forPerson ? { [PERSON_VARIABLE]: "1" } : { DESKTOP_DEBUGGING_PORT: "0" }),
      ...options.env,
    },
  });
  const desktop = new Desktop(child, userDataDir, server, temporaryFolder);
  if (options.forPerson) {
    // As root, most browsers refuse to start.
    desktop.on("linkRefused", ({ url }) =>
      console.log(`  No browser opened. Open this link yourself: ${url}`),
    );
  }
  const exitCode = await Promise.race([desktop.next("windowOpened").then(() => 0), desktop.exited]);
  if (exitCode !== 0) {
    await desktop.stop();
    throw new Error(`The desktop application did not start:\n${desktop.log.slice(-2_000)}`);
  }
  return desktop;
}
