import { spawn } from "node:child_process";
import { once } from "node:events";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import WebSocket from "ws";
import { PATIENCE_MS, TimeoutError, until } from "./expect";
import type { Harness } from "./harness";

const PREFERENCES = {
  // Whatever Firefox wants from the internet ends at a closed port; loopback bypasses the proxy.
  "network.proxy.type": 1,
  "network.proxy.http": "127.0.0.1",
  "network.proxy.http_port": 9,
  "network.proxy.ssl": "127.0.0.1",
  "network.proxy.ssl_port": 9,
  "network.proxy.failover_direct": false,
  "network.proxy.allow_bypass": false,
  "media.gmp-manager.updateEnabled": false,
  "media.gmp-widevinecdm.enabled": false,
  "media.autoplay.default": 0,
  // A machine without a network has only loopback candidates.
  "media.peerconnection.ice.loopback": true,
  "media.peerconnection.ice.obfuscate_host_addresses": false,
  // Debian's Firefox lacks the plug-in for live H.264. So it decodes with the system's FFmpeg, as if in hardware.
  "gfx.blacklist.webrtc.hw.acceleration.h264": 1,
  "media.webrtc.hw.h264.enabled": true,
};

/** Functions that a scenario sends into a page call a helper of the compiler that runs the scenarios. */
const COMPILER_HELPER = "() => { globalThis.__name ??= (target) => target; }";

type Send = <Result>(method: string, params?: object) => Promise<Result>;

type Evaluation =
  { type: "success"; result: { value?: string } } | { type: "exception"; exceptionDetails: { text: string } };

/**
 * One tab of Debian's Firefox, in a profile of its own. Playwright drives only its own patched build, so this
 * speaks WebDriver BiDi itself. Method names follow Playwright's.
 */
export class FirefoxPage {
  private openedUrl = "about:blank";

  constructor(
    private readonly send: Send,
    private readonly context: string,
    private readonly origin: string,
  ) {}

  async goto(url: string): Promise<void> {
    this.openedUrl = new URL(url, this.origin).href;
    await this.send("browsingContext.navigate", {
      context: this.context,
      url: this.openedUrl,
      wait: "complete",
    });
  }

  setViewportSize(viewport: { width: number; height: number }): Promise<void> {
    return this.send("browsingContext.setViewport", { context: this.context, viewport });
  }

  /** The URL that was last opened with `goto`. */
  url(): string {
    return this.openedUrl;
  }

  /** Runs a function in the page. Argument and result travel as JSON. */
  async evaluate<Result, Argument = undefined>(
    run: (argument: Argument) => Result,
    argument?: Argument,
  ): Promise<Awaited<Result>> {
    const evaluation = await this.send<Evaluation>("script.evaluate", {
      expression: `(async () => JSON.stringify(await (${run})(${JSON.stringify(argument)})))()`,
      target: { context: this.context },
      awaitPromise: true,
    });
    if (evaluation.type === "exception") throw new Error(`Firefox: ${evaluation.exceptionDetails.text}`);
    const { value } = evaluation.result;
    return value && JSON.parse(value);
  }

  /** Runs a function in every document loaded from now on, before its own scripts. */
  async addInitScript<Argument = undefined>(run: (argument: Argument) => void, argument?: Argument) {
    await this.send("script.addPreloadScript", {
      functionDeclaration: `() => { (${run})(${JSON.stringify(argument)}); }`,
    });
  }

  hasText(text: string): Promise<boolean> {
    // biome-ignore lint/performance/useDomNodeTextContent: hidden text must not count
    return this.evaluate((text) => document.body.innerText.includes(text), text);
  }

  async waitForText(text: string): Promise<void> {
    await until(`Firefox shows "${text}"`, () => this.hasText(text), { everyMs: 200 });
  }

  /** Clicks the button, link or field with this label or text, once it is there and nothing covers it. */
  async click(name: string): Promise<void> {
    const { x, y } = await until(`Firefox offers "${name}"`, async () => {
      // The stage's controls hide while the mouse rests.
      await this.perform(
        "pointer",
        [600, 610].map((x) => ({ type: "pointerMove", x, y: 400 })),
      );
      return this.evaluate(findControl, name);
    });
    await this.clickAt(x, y);
  }

  async clickAt(x: number, y: number): Promise<void> {
    await this.perform("pointer", [
      { type: "pointerMove", x: Math.round(x), y: Math.round(y) },
      { type: "pointerDown", button: 0 },
      { type: "pointerUp", button: 0 },
    ]);
  }

  /** Types into the focused element. */
  async type(text: string): Promise<void> {
    const keys = [...text].flatMap((value) => ["keyDown", "keyUp"].map((type) => ({ type, value })));
    await this.perform("key", keys);
  }

  /** Returns the viewport, or a part of it, as a PNG. */
  async screenshot({ path, clip }: { path?: string; clip?: object } = {}): Promise<Buffer> {
    const { data } = await this.send<{ data: string }>("browsingContext.captureScreenshot", {
      context: this.context,
      ...(clip && { clip: { type: "box", ...clip } }),
    });
    const png = Buffer.from(data, "base64");
    if (path) await writeFile(path, png);
    return png;
  }

  private perform(type: "pointer" | "key", actions: object[]): Promise<void> {
    return this.send("input.performActions", {
      context: this.context,
      actions: [{ type, id: type, actions }],
    });
  }
}

/** Runs in the page. Returns the centre of the control. */
function findControl(name: string): { x: number; y: number } | undefined {
  for (const control of document.querySelectorAll<HTMLInputElement>("button, a, input, textarea, [role]")) {
    const names = [control.ariaLabel, control.labels?.[0]?.textContent, control.textContent];
    if (control.disabled || !names.some((one) => one?.trim() === name)) continue;
    const { left, top, width, height } = control.getBoundingClientRect();
    const [x, y] = [left + width / 2, top + height / 2];
    if (control.contains(document.elementFromPoint(x, y))) return { x, y };
  }
  return undefined;
}

/** Starts a Firefox with an empty tab of 800 by 500 pixels. It ends with the scenario. */
export async function openFirefox(harness: Harness, preferences: object = {}): Promise<FirefoxPage> {
  const profile = await harness.temporaryFolder();
  const lines = Object.entries({ ...PREFERENCES, ...preferences }).map(
    ([name, value]) => `user_pref("${name}", ${JSON.stringify(value)});`,
  );
  await writeFile(join(profile, "user.js"), lines.join("\n"));

  const switches = ["--headless", "--no-remote", "--profile", profile, "--remote-debugging-port", "0"];
  const firefox = spawn("firefox-esr", switches, {
    stdio: ["ignore", "ignore", "pipe"],
    env: { ...process.env, HOME: profile, MOZ_CRASHREPORTER_DISABLE: "1" },
  });
  await once(firefox, "spawn");
  const exited = once(firefox, "exit");
  // Its helper processes follow it. An orderly shutdown takes seconds and saves nothing that is needed.
  harness.atEnd(() => firefox.kill("SIGKILL") && exited);
  let log = "";
  firefox.stderr.on("data", (text) => {
    log += text;
  });
  const url = await until("Firefox starts", () => /BiDi listening on (\S+)/.exec(log)?.[1]);

  const send = await connect(`${url}/session`);
  await send("session.new", { capabilities: { alwaysMatch: { acceptInsecureCerts: true } } });
  await send("script.addPreloadScript", { functionDeclaration: COMPILER_HELPER });
  const { context } = await send<{ context: string }>("browsingContext.create", { type: "tab" });

  const page = new FirefoxPage(send, context, harness.origin);
  await page.setViewportSize({ width: 800, height: 500 });
  harness.screenshotOnFailure(page);
  return page;
}

/** Opens a meeting as a seeded person. */
export async function openMeetingInFirefox(
  harness: Harness,
  email: string,
  meetingId: string,
  tab?: FirefoxPage,
): Promise<FirefoxPage> {
  const page = tab ?? (await openFirefox(harness));
  await page.goto("/noscript.html");
  const code = await harness.control.makeSignInCode(email);
  await until(`${email} is signed in`, () =>
    page.evaluate(async (code) => {
      // As after any sign-in: without it, one node's refusal counts for the end of the session.
      localStorage.setItem("tessavon-signed-in", "true");
      return (await fetch(`/api/v1/auth/exchange?code=${code}`, { method: "POST" })).ok;
    }, code),
  );
  await page.goto(`/web/meeting/${meetingId}`);
  await until("Firefox is in the meeting", () =>
    page.evaluate(() => document.querySelector('[aria-label="Account"]') !== null),
  );
  return page;
}

async function connect(url: string): Promise<Send> {
  const socket = new WebSocket(url);
  await once(socket, "open");
  // Killing the browser resets the connection.
  socket.on("error", () => {});
  socket.on("message", (data) => {
    const message = JSON.parse(String(data));
    socket.emit(`reply-${message.id}`, message);
  });
  let lastId = 0;
  return (method, params = {}) =>
    new Promise((resolve, reject) => {
      const id = ++lastId;
      const timer = setTimeout(
        () => reject(new TimeoutError(`Firefox: no reply to ${method}`)),
        2 * PATIENCE_MS,
      );
      socket.once(`reply-${id}`, ({ type, result, message }) => {
        clearTimeout(timer);
        if (type === "error") reject(new Error(`Firefox: ${method}: ${message}`));
        else resolve(result);
      });
      socket.send(JSON.stringify({ id, method, params }));
    });
}
