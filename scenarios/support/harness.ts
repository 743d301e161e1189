import { mkdir, mkdtemp, rm } from "node:fs/promises";
import type { Server } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Browser, BrowserContext, BrowserContextOptions, Page } from "playwright-core";
import type { openWebSources } from "../../local/build/openWebSources";
import { buildScenarioPages, buildWeb, projectRoot } from "../../local/build/webBuild";
import { openMediaPlane } from "../../local/mediaServer/mediaPlane";
import { type Control, connectControl } from "../../local/service/controls/connectControl";
import { type LocalService, type ServiceOptions, startService } from "../../local/service/startService";
import type { launchDesktop } from "../../local/shell/launchDesktop";
import { type Capture, launchBrowser } from "./chromium";
import { assert, PATIENCE_MS, pause, until } from "./expect";
import { rememberPersonalWorkspace } from "./rememberPersonalWorkspace";
import type { Scenario } from "./scenario";

type DesktopOptions = Omit<Parameters<typeof launchDesktop>[0], "startUrl"> & { startUrl?: string };
/** A page of either browser. */
export type Screen = {
  url(): string;
  screenshot(options?: { path?: string; fullPage?: boolean }): Promise<Buffer>;
};
export interface PersonOptions extends BrowserContextOptions {
  /** How far this person's wall clock runs ahead. Timers are untouched. */
  clockOffsetMs?: number;
  /** What this person's browser picks when a page captures the screen. It then has a browser of its own. */
  capture?: Capture;
}
export type Desktop = Awaited<ReturnType<typeof launchDesktop>>;

/** By itself the service frees a forsaken seat after 30 s, and a scenario could not tell who has freed it. */
const SEAT_LIFE_MS = 600_000;

/** Among the packages, whose files the pages may load. */
const SOURCES_CACHE = join(projectRoot, `node_modules/.vite/scenario-${process.pid}`);

/**
 * What a scenario plays on: the service with the application, browsers for as many people as it needs,
 * and the desktop window. Everything opened here is closed when the scenario ends.
 */
export class Harness {
  service!: LocalService;
  control!: Control;
  private browser: Browser | undefined;
  private readonly closers: (() => Promise<unknown> | unknown)[] = [];
  private readonly openPages = new Set<Screen>();
  private readonly pageLog: string[] = [];
  private readonly uncaughtErrors: string[] = [];
  private startedAt = Date.now();
  private builds!: Pick<ServiceOptions, "dataDir" | "webRoot" | "scenarioRoot">;
  private readonly mediaPlane = openMediaPlane();
  private sources: Awaited<ReturnType<typeof openWebSources>> | undefined;

  constructor(
    readonly name: string,
    private readonly serviceOptions: Partial<ServiceOptions> = { rough: process.env.ROUGH },
    private readonly pages: Pick<Scenario, "fromSources"> = {},
  ) {}

  get isRough(): boolean {
    return Boolean(this.serviceOptions.rough);
  }

  get origin(): string {
    return this.service.origin;
  }

  async open(): Promise<void> {
    const [webRoot, scenarioRoot, dataDir] = await Promise.all([
      this.pages.fromSources ? join(projectRoot, "web/public") : buildWeb(),
      buildScenarioPages(),
      this.temporaryFolder(),
    ]);
    this.builds = { dataDir, webRoot, scenarioRoot };
    await this.serve({ port: 0, ...this.serviceOptions });
    this.atEnd(() => this.mediaPlane.stop());
    this.atEnd(() => rm(SOURCES_CACHE, { recursive: true, force: true, maxRetries: 3 }));
    this.atEnd(() => this.stopService());
    this.startedAt = Date.now();
  }

  /** The same URL and the same data afterwards, as after a deployment. The gateway and the media server stay up. */
  async restartService({ downMs = 0 } = {}): Promise<void> {
    const port = Number(new URL(this.origin).port);
    await this.stopService();
    await pause(downMs);
    await this.serve({ ...this.serviceOptions, port });
  }

  private async stopService(): Promise<void> {
    // The service waits until the pages' connections to this are closed.
    await this.sources?.close();
    await this.service.stop();
  }

  private async serve(options: Partial<ServiceOptions> & Pick<ServiceOptions, "port">): Promise<void> {
    const openSources = async (server: Server) => {
      const { openWebSources } = await import("../../local/build/openWebSources");
      this.sources = await openWebSources(server, { isWatching: false, cacheDir: SOURCES_CACHE });
      return this.sources;
    };
    this.service = await startService({
      ...this.builds,
      ...options,
      mediaPlane: this.mediaPlane,
      openSources: this.pages.fromSources ? openSources : undefined,
    });
    await this.sources?.warmUp();
    this.control = connectControl(this.origin);
    await this.control.setSeatLife(SEAT_LIFE_MS);
  }

  /** A stop doesn't wait for a service that is slow. */
  async untilSeatIsFree(): Promise<void> {
    await until("the seat is free", async () => (await this.control.listSeats()).length === 0);
  }

  /** Says what the user does next; printed with the time, so that a slow or stuck step shows. */
  step(text: string): void {
    const seconds = ((Date.now() - this.startedAt) / 1000).toFixed(1).padStart(5);
    console.log(`  ${seconds} s  ${text}`);
  }

  /** Runs when the scenario ends, latest first. */
  atEnd(close: () => Promise<unknown> | unknown): void {
    this.closers.push(close);
  }

  async temporaryFolder(): Promise<string> {
    const folder = await mkdtemp(join(tmpdir(), `${this.name}-`));
    this.atEnd(() => rm(folder, { recursive: true, force: true, maxRetries: 3 }));
    return folder;
  }

  /** A person with a browser profile of their own: nothing is shared between two of them. */
  async person({ clockOffsetMs, capture, ...options }: PersonOptions = {}): Promise<BrowserContext> {
    const browser = (!capture && this.browser) || (await this.openBrowser(capture));
    if (!capture) this.browser = browser;
    const context = await browser.newContext({
      baseURL: this.origin,
      viewport: { width: 1280, height: 800 },
      ...options,
    });
    context.setDefaultTimeout(PATIENCE_MS);
    // Functions that a scenario sends into a page call a helper of the compiler that runs the scenarios.
    await context.addInitScript("globalThis.__name ??= (target) => target");
    await rememberPersonalWorkspace(context);
    if (clockOffsetMs) await context.addInitScript(shiftClock, clockOffsetMs);
    context.on("page", (page) => this.watch(page));
    return context;
  }

  private async openBrowser(capture?: Capture): Promise<Browser> {
    const browser = await launchBrowser([], capture);
    this.atEnd(() => browser.close());
    return browser;
  }

  /** The desktop application with its window, joined through its debugging port. */
  async desktop(options: DesktopOptions = {}): Promise<Desktop> {
    const { launchDesktop } = await import("../../local/shell/launchDesktop");
    const desktop = await launchDesktop({ startUrl: this.origin, ...options });
    this.atEnd(() => desktop.stop());
    return desktop;
  }

  /** Keeps what a page reports, for the account of a failure. */
  watch(page: Page): void {
    this.screenshotOnFailure(page);
    page.setDefaultTimeout(PATIENCE_MS);
    page.on("close", () => this.openPages.delete(page));
    page.on("console", (message) => {
      if (message.type() === "error" || message.type() === "warning") {
        this.pageLog.push(`[${message.type()}] ${message.text()}`);
      }
    });
    page.on("pageerror", (error) => {
      const text = error.stack || error.message;
      this.pageLog.push(`[uncaught] ${text}`);
      this.uncaughtErrors.push(`${page.url()}: ${text}`);
    });
  }

  assertNoUncaughtErrors(): void {
    assert.deepEqual(this.uncaughtErrors, [], "uncaught errors in pages");
  }

  screenshotOnFailure(page: Screen): void {
    this.openPages.add(page);
  }

  async screenshot(page: Screen, name: string, { fullPage = false } = {}): Promise<string> {
    const folder = join(projectRoot, "build/screenshots", this.name);
    await mkdir(folder, { recursive: true });
    const path = join(folder, `${name}.png`);
    await page.screenshot({ path, fullPage });
    return path;
  }

  /** One in each theme, once its colours have faded in. */
  async screenshotThemes(page: Page, name: string, check?: (theme: string) => Promise<void>): Promise<void> {
    for (const theme of ["dark", "light"]) {
      await page.evaluate(async (theme) => {
        document.documentElement.setAttribute("data-theme", theme);
        const fades = document.getAnimations().filter((one) => one instanceof CSSTransition);
        await Promise.allSettled(fades.map(({ finished }) => finished));
      }, theme);
      await check?.(theme);
      await this.screenshot(page, `${name}-${theme}`);
    }
  }

  async describeFailure(name = "failed"): Promise<void> {
    let number = 0;
    for (const page of this.openPages) {
      number += 1;
      const shot = await this.screenshot(page, `${name}-${number}`).catch(() => "no picture");
      console.log(`  page ${page.url()}: ${shot}`);
    }
    for (const line of this.pageLog.splice(0).slice(-30)) console.log(`  ${line}`);
  }

  async close(): Promise<void> {
    for (const close of this.closers.splice(0).reverse()) {
      try {
        await close();
      } catch (error) {
        console.log(`  clean-up: ${error instanceof Error ? error.message : String(error)}`);
      }
    }
  }
}

/** Runs in the page, before its scripts or in the middle of its life. */
export function shiftClock(offsetMs: number): void {
  const trueNow = Date.now.bind(Date);
  const now = () => trueNow() + offsetMs;
  globalThis.Date = new Proxy(Object.assign(Date, { now }), {
    construct: (target, values, derived) =>
      Reflect.construct(target, values.length ? values : [now()], derived),
  });
}
