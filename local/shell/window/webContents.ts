/*
 * Drives the page of one window over its DevTools session and presents it like Electron's web
 * contents. Commands wait for one promise, which resolves when the session is set up, bridge
 * script included. `follow` turns browser events into Electron's and keeps the address, the failed
 * address and the navigating flag up to date. The page's messages arrive through a binding and are
 * sorted by `receive`; events and answers go back through `tell`, which evaluates a call in the
 * page.
 */
import { EventEmitter } from "node:events";
import { readFileSync } from "node:fs";
import { pathToFileURL } from "node:url";
import type { LoadFileOptions, WindowOpenHandlerResponse } from "electron";
import { createEvent } from "../app/preventable";
import { browser } from "../browser/browser";
import type { PageTarget } from "../browser/chromium";
import type { DevToolsSession } from "../browser/devToolsPipe";
import { displayCaptureSettled } from "../system/displayChoice";
import { answerInvoke, raiseNotice } from "../system/ipcMain";
import { askForDisplay, defaultSession } from "../system/session";
import { decodeClone, encodeClone } from "../wire/cloneCodec";
import { type HostMessage, PAGE_BINDING, type PageMessage, RECEIVER } from "../wire/messages";
import { BytesHandOver } from "./bytesHandOver";
import { answerFileLookUps } from "./fileLookUps";
import { netErrorNumber } from "./netErrors";
import { shellUserAgent } from "./shellUserAgent";
import { isStartPage } from "./startPage";

export interface PageSettings {
  preload?: string;
  additionalArguments?: string[];
  backgroundThrottling?: boolean;
}

let lastId = 0;

/** The page of one window. Commands given before the browser runs are kept in their order. */
export class WebContents extends EventEmitter {
  readonly id: number;
  readonly session = defaultSession;
  private url = "";
  /**
   * Set while the browser shows its error page instead of this address; `finishLoad` reads it to
   * tell a failure from a finished load.
   */
  private failedUrl: string | undefined;
  private destroyed = false;
  private isNavigating = false;
  private readonly page: Promise<DevToolsSession>;
  private readonly bytes = new BytesHandOver();
  private windowOpenHandler: ((details: { url: string }) => WindowOpenHandlerResponse) | undefined;

  constructor(
    target: Promise<PageTarget>,
    settings: PageSettings,
    /** Asked when the window's frame wants to close the page. */
    private readonly mayClose: () => boolean,
  ) {
    super();
    lastId += 1;
    this.id = lastId;
    // Each pending load adds two listeners besides those of the window and the application. Zero
    // turns off Node's warning about more than ten.
    this.setMaxListeners(0);
    this.page = target.then(async ({ session, targetId }) => {
      const userAgent = shellUserAgent(await (await browser.ready()).userAgent);
      // The listeners come before the domains are enabled, because enabling `Runtime` reports the
      // contexts that exist already.
      this.follow(session, targetId);
      // A navigation does not wait for the page that it replaces to have taken these.
      await Promise.all([
        session.send("Page.enable"),
        session.send("Runtime.enable"),
        session.send("Inspector.enable"),
        session.send("Emulation.setUserAgentOverride", { userAgent }),
        session.send("Runtime.addBinding", { name: PAGE_BINDING }),
        session.send("Page.addScriptToEvaluateOnNewDocument", { source: bridgeSource(settings) }),
      ]);
      return session;
    });
    // Counts a rejection as handled even if no command ever waits for the page. Those who use the
    // promise later still get the rejection.
    this.page.catch(() => {});
  }

  getURL(): string {
    return this.url;
  }

  isDestroyed(): boolean {
    return this.destroyed;
  }

  /** Rejects like Electron when the load fails or gives way to another one. */
  loadURL(url: string): Promise<void> {
    this.failedUrl = undefined;
    // The listeners are in place before the command goes out, and either outcome takes both away
    // again.
    const loaded = new Promise<void>((resolve, reject) => {
      const stop = (): void => {
        this.off("did-finish-load", onFinish);
        this.off("did-fail-load", onFail);
      };
      const onFinish = (): void => {
        stop();
        resolve();
      };
      const onFail = (_event: unknown, errno: number, code: string, failed: string): void => {
        stop();
        reject(
          Object.assign(new Error(`${code} (${errno}) loading '${failed}'`), { errno, code, url: failed }),
        );
      };
      this.on("did-finish-load", onFinish);
      this.on("did-fail-load", onFail);
    });
    this.run(async (session) => {
      // An aborted navigation, such as one that turns into a download, leaves the former page in
      // place. No load event follows, so the promise would stay open without the failure raised
      // here.
      const { errorText } = await session.send("Page.navigate", { url });
      // Every other failure shows the browser's error page, whose load reports it.
      if (errorText === "net::ERR_ABORTED") this.fail("ERR_ABORTED", url);
    });
    return loaded;
  }

  reload(): void {
    this.run((session) => session.send("Page.reload"));
  }

  reloadIgnoringCache(): void {
    this.run((session) => session.send("Page.reload", { ignoreCache: true }));
  }

  loadFile(path: string, { query = {} }: LoadFileOptions = {}): Promise<void> {
    return this.loadURL(Object.assign(pathToFileURL(path), { search: `${new URLSearchParams(query)}` }).href);
  }

  send(route: string, ...values: unknown[]): void {
    if (this.destroyed) return;
    // The values are encoded and written into the command's text within this call, so changing
    // them afterwards does not alter what the page gets.
    const encoded = values.map((value) => encodeClone(value));
    this.tell({ type: "event", route, values: encoded });
  }

  /**
   * Unlike `run`, this passes failures on to the caller, both those of the session and an
   * exception thrown by the code. A promise is awaited in the page, and its result has to survive
   * as JSON.
   */
  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    const session = await this.page;
    const { result, exceptionDetails } = await session.send("Runtime.evaluate", {
      expression: code,
      awaitPromise: true,
      returnByValue: true,
      userGesture,
    });
    if (exceptionDetails) {
      throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    }
    return result.value;
  }

  setWindowOpenHandler(handler: (details: { url: string }) => WindowOpenHandlerResponse): void {
    this.windowOpenHandler = handler;
  }

  setWebRTCIPHandlingPolicy(policy: string): void {
    browser.setSwitch("webrtc-ip-handling-policy", policy);
  }

  /** Chromium opens its tools by the same keys itself. */
  openDevTools(): void {}

  /**
   * Commands start in the order of the calls, as callbacks of one promise, but none waits for the
   * one before it to end. A failure is logged at most, and not at all once the page is destroyed.
   */
  run(command: (session: DevToolsSession) => Promise<unknown>): void {
    this.page.then(command).catch((error) => {
      if (!this.destroyed) console.debug("The page did not take a command:", error.message);
    });
  }

  markDestroyed(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    // Has to come before the removal, or nobody would hear it. What the page still emits
    // afterwards finds no listeners.
    this.emit("destroyed");
    this.removeAllListeners();
  }

  /** A page's top frame has the id of the page. */
  private follow(session: DevToolsSession, mainFrameId: string): void {
    // Embedded frames have the binding too, and their scripts could speak for the application's page.
    const topContexts = new Set<number>();
    // The contexts of the former document are gone, so their ids must no longer be accepted.
    session.on("Runtime.executionContextsCleared", () => topContexts.clear());
    session.on("Runtime.executionContextCreated", ({ context }) => {
      if ((context.auxData as { frameId?: string }).frameId === mainFrameId) topContexts.add(context.id);
    });
    session.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      if (name !== PAGE_BINDING || !topContexts.has(executionContextId)) return;
      this.receive(JSON.parse(payload) as PageMessage);
    });
    session.on("Page.frameRequestedNavigation", ({ frameId }) => {
      if (frameId === mainFrameId) this.isNavigating = true;
    });
    session.on("Page.frameStartedNavigating", ({ frameId, url }) => {
      if (isStartPage(url)) return;
      if (frameId === mainFrameId) this.isNavigating = true;
      this.announceNavigation(url, false, frameId === mainFrameId);
    });
    session.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId === mainFrameId) this.url = url;
      this.announceNavigation(url, true, frameId === mainFrameId);
    });
    session.on("Page.frameNavigated", ({ frame }) => {
      // An embedded frame has a parent and must not change the address of the window.
      if (frame.parentId || isStartPage(frame.url)) return;
      this.isNavigating = false;
      // On an error page `url` is that page's own address and `unreachableUrl` the one that was
      // asked for. After a good load the latter is undefined, which also clears `failedUrl`.
      this.url = frame.unreachableUrl ?? frame.url;
      this.failedUrl = frame.unreachableUrl;
    });
    session.on("Page.loadEventFired", () => {
      // The page can go while its failure is being read.
      this.finishLoad(session).catch(() => {});
    });
    session.on("Inspector.targetCrashed", () => {
      this.emit("render-process-gone", createEvent(), { reason: "crashed", exitCode: 1 });
    });
    session.on("Page.javascriptDialogOpening", ({ type }) => {
      if (type !== "beforeunload") return;
      // A navigation is announced before the page is asked to go; without one the window is being closed.
      const accept = this.isNavigating || this.mayClose();
      // Without the reset, a navigation that never completes would let a later close pass without
      // asking the window.
      this.isNavigating = false;
      session.send("Page.handleJavaScriptDialog", { accept }).catch(() => {});
    });
    answerFileLookUps(session);
  }

  private async finishLoad(session: DevToolsSession): Promise<void> {
    // The address is still empty when just the start page has loaded, which the application is not
    // told of.
    if (this.url === "") return;
    // Read before the wait below, during which another navigation can change the field.
    const failedUrl = this.failedUrl;
    if (failedUrl) {
      const { result } = await session.send("Runtime.evaluate", {
        expression: `document.querySelector(".error-code")?.textContent ?? ""`,
      });
      // Finds the code within the error page's text, such as `ERR_NAME_NOT_RESOLVED`, and falls
      // back to `ERR_FAILED` when there is none.
      this.fail(/ERR_\w+/.exec(result.value)?.[0] ?? "ERR_FAILED", failedUrl);
      return;
    }
    // The browser asks a page before closing it only after a person has touched it.
    session.send("Runtime.evaluate", { expression: "0", userGesture: true }).catch(() => {});
    this.emit("did-finish-load", createEvent());
  }

  private fail(code: string, url: string): void {
    this.emit("did-fail-load", createEvent(), netErrorNumber(code), code, url, true);
  }

  private announceNavigation(url: string, isSameDocument: boolean, isMainFrame: boolean): void {
    const details = { ...createEvent(), url, isSameDocument, isMainFrame };
    this.emit("did-start-navigation", details, url, isSameDocument, isMainFrame);
  }

  private receive(message: PageMessage): void {
    switch (message.type) {
      case "send":
        raiseNotice(message.route, this, this.url, decodeAll(message.values));
        return;
      case "invoke":
        // Decoding happens inside the callback, so values that can't be decoded reach the page as
        // a failure instead of throwing here.
        void this.answer(message.id, () =>
          answerInvoke(message.route, this, this.url, decodeAll(message.values)),
        );
        return;
      case "bytesRead":
        for (const bytesId of message.ids) this.bytes.drop(bytesId);
        return;
      case "displayMedia":
        void this.answer(message.id, askForDisplay);
        return;
      case "displayCaptureSettled":
        displayCaptureSettled();
        return;
      case "newWindow":
        this.windowOpenHandler?.({ url: message.url });
        return;
      case "key":
        this.emit("before-input-event", createEvent(), message.input);
        return;
      case "fullScreen":
        this.emit(message.active ? "enter-html-full-screen" : "leave-html-full-screen");
        return;
      case "visibility":
        this.emit("visibility-changed", message.isVisible);
        return;
    }
  }

  /**
   * Settles one request of the page, found again by its id. Byte arrays that the encoder passes to
   * `storeBytes` leave only an id in the value. They are handed over one after another before the
   * answer that lists their ids is sent, and an error at any of these steps sends a failure
   * instead.
   */
  private async answer(id: string, work: () => unknown): Promise<void> {
    try {
      const stored = new Map<string, Uint8Array>();
      const storeBytes = (bytes: Uint8Array): string => {
        const bytesId = this.bytes.newId();
        stored.set(bytesId, bytes);
        return bytesId;
      };
      const value = encodeClone(await work(), { storeBytes });
      endOverLargeMessage([...stored.values()]);
      for (const [bytesId, bytes] of stored) await this.bytes.give(await this.page, bytesId, bytes);
      this.tell({ type: "answer", id, value, stored: [...stored.keys()] });
    } catch (error) {
      this.tell({ type: "failure", id, error: String(error) });
    }
  }

  private tell(message: HostMessage): void {
    // JSON is valid as script, so the message needs no further quoting. On a page without the
    // receiver, such as an error page, `?.` makes the call do nothing.
    const expression = `globalThis[Symbol.for("${RECEIVER}")]?.(${JSON.stringify(message)})`;
    // A capture has to begin within a person's gesture, which the choice of its source was.
    this.run((session) =>
      session.send("Runtime.evaluate", { expression, userGesture: message.type === "answer" }),
    );
  }
}

/** Electron's serialiser can't allocate more, and takes the process down with it. */
const LARGEST_MESSAGE_BYTES = 512 * 1024 * 1024;

/**
 * Adds up only the bytes that travel apart from the message. Exactly 536,870,912 bytes still pass;
 * one more ends the whole process, not just the request.
 */
function endOverLargeMessage(parts: Uint8Array[]): void {
  const size = parts.reduce((sum, { length }) => sum + length, 0);
  if (size <= LARGEST_MESSAGE_BYTES) return;
  console.error(`A message of ${size} bytes has ended the application`);
  process.kill(process.pid, "SIGABRT");
}

const decodeAll = (values: unknown[]): unknown[] => values.map((value) => decodeClone(value));

/** Without it the browser closes the window at once when a person asks its frame to. */
const ASK_BEFORE_CLOSING = `addEventListener("beforeunload", (event) => event.preventDefault());`;

/** Without throttling, a page counts as visible also while its window is minimised, covered or hidden. */
const STAY_VISIBLE = `
Object.defineProperties(document, {
  visibilityState: { value: "visible", configurable: true },
  hidden: { value: false, configurable: true },
});
addEventListener("visibilitychange", (event) => event.stopImmediatePropagation(), true);`;

/**
 * Builds the script that runs in each new document before the page's own. It does nothing in
 * embedded frames, on error pages and on `data:` pages, which include the start page. The preload
 * file is read once, while the page is being set up, so later changes to it do not show after a
 * reload.
 */
function bridgeSource({ preload, additionalArguments = [], backgroundThrottling }: PageSettings): string {
  // Becomes the parameter `process` around the preload, which finds `argv` and `platform` there.
  // The local name hides Node's own, hence `globalThis`.
  const process = JSON.stringify({ argv: additionalArguments, platform: globalThis.process.platform });
  return `if (window === top && !/^(chrome-error|data):$/.test(location.protocol)) ((process) => {
${browser.headless ? "" : ASK_BEFORE_CLOSING}
${preload ? readFileSync(preload, "utf8") : ""}
${backgroundThrottling === false ? STAY_VISIBLE : ""}
})(${process});`;
}
