import { existsSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { createLogger } from "../core/logging";

const log = createLogger("AuthHandlers");
const WATCH_PERIOD_MS = 500;
/** The service's codes expire well within it. */
export const AUTH_TOKEN_FILE_MAX_AGE_MS = 120_000;

interface SignInHandOffOptions {
  platform: NodeJS.Platform;
  /** `auth-token.tmp` in the user-data folder. */
  codeFile: string;
  /** Sends the page a code; returns false without a page. */
  sendCode(code: string): boolean;
  bringWindowForward(): void;
  keepToken(code: string): void;
}

/** Hands the sign-in code that comes back from the system browser to the page, which exchanges it. */
export class SignInHandOff {
  private readonly claimed = new Map<string, number>();
  private kept: { code: string; at: number } | undefined;
  private pageListens = false;
  private watcher: NodeJS.Timeout | undefined;

  constructor(private readonly options: SignInHandOffOptions) {}

  /** Whether a code may be handed on now: Windows delivers each link twice. */
  claimOAuthCode(code: string, now = Date.now()): boolean {
    for (const [known, at] of this.claimed) {
      if (now - at > AUTH_TOKEN_FILE_MAX_AGE_MS) this.claimed.delete(known);
    }
    if (this.claimed.has(code)) return false;
    this.claimed.set(code, now);
    return true;
  }

  handleOAuthCallback(urlString: string): void {
    const code = new URL(urlString).searchParams.get("code");
    if (!code) return;
    if (!this.claimOAuthCode(code)) {
      log.info("OAuth callback: code already handled, ignoring the repeat");
      return;
    }
    // A link can start the application, or come while the page still loads.
    if (!this.pageListens) this.kept = { code, at: Date.now() };
    if (!this.options.sendCode(code)) {
      log.info("OAuth callback received without an active main window, keeping the code for the page");
      return;
    }
    if (this.options.platform === "win32") this.handOverByFile(code);
  }

  /** The page began or ceased to listen for codes. */
  setPageListens(listens: boolean): void {
    this.pageListens = listens;
    if (!listens || !this.kept) return;
    const { code, at } = this.kept;
    this.kept = undefined;
    if (Date.now() - at <= AUTH_TOKEN_FILE_MAX_AGE_MS) this.options.sendCode(code);
  }

  /** Someone signed in or out meanwhile: a code that still waits must not sign in the next person. */
  forgetKeptCode(): void {
    this.kept = undefined;
    const { platform, codeFile } = this.options;
    if (platform !== "win32") return;
    try {
      rmSync(codeFile, { force: true });
    } catch (error) {
      log.error("Failed to remove the auth token file:", error);
    }
  }

  startWatching(): boolean {
    if (this.options.platform !== "win32") return false;
    clearInterval(this.watcher);
    log.info("Starting auth token file watcher:", this.options.codeFile);
    this.watcher = setInterval(() => this.lookForFile(), WATCH_PERIOD_MS);
    // Not withdrawn by a later start: it ends whichever watcher runs by then.
    setTimeout(() => {
      if (this.endWatcher()) log.info("Auth token watcher timeout");
    }, AUTH_TOKEN_FILE_MAX_AGE_MS).unref();
    return true;
  }

  stopWatching(): void {
    if (this.endWatcher()) log.info("Auth token watcher stopped");
  }

  private endWatcher(): boolean {
    const running = this.watcher !== undefined;
    clearInterval(this.watcher);
    this.watcher = undefined;
    return running;
  }

  private handOverByFile(code: string): void {
    const { codeFile, bringWindowForward } = this.options;
    try {
      writeFileSync(codeFile, code, { mode: 0o600 });
      log.info("Auth token written to temp file:", codeFile);
      log.info("Windows: Ensuring window is visible after auth");
      bringWindowForward();
    } catch (error) {
      log.error("Failed to process Windows OAuth callback:", error);
    }
  }

  private lookForFile(): void {
    const { codeFile } = this.options;
    try {
      if (!existsSync(codeFile)) return;
      const age = Date.now() - statSync(codeFile).mtimeMs;
      const code = readFileSync(codeFile, "utf8").trim();
      rmSync(codeFile);
      if (age > AUTH_TOKEN_FILE_MAX_AGE_MS) {
        log.info("Ignoring a stale auth token file from an earlier sign-in");
        return;
      }
      if (!code) return;
      log.info("Auth token detected from file watcher");
      this.options.keepToken(code);
      this.options.sendCode(code);
      this.endWatcher();
    } catch (error) {
      log.error("Failed to process auth token file:", error);
    }
  }
}
