import { errorText } from "../core/errorText";
import { createLogger } from "../core/logging";
import type { EngineWindow, NativeEngine } from "../native/nativeEngine";

const log = createLogger("SystemHandlers");

const WINDOW_CACHE_TTL = 5_000;

export interface WindowApp {
  name: string;
  pid?: number;
  /** On macOS. */
  bundlePath?: string;
  /** On Windows. */
  exePath?: string;
}

/** The middle number of "window:<number>:<n>"; null for anything else. */
export function extractWindowNumber(sourceId: string): number | null {
  const [kind, number = ""] = sourceId.split(":");
  const parsed = kind === "window" ? Number.parseInt(number, 10) : Number.NaN;
  return Number.isNaN(parsed) ? null : parsed;
}

/** Only what is known stays in an entry, so that its presence can be tested. */
export function buildWindowCacheEntries(windows: unknown): [number, WindowApp][] {
  if (!Array.isArray(windows)) return [];
  return (windows as Partial<EngineWindow>[]).flatMap(({ windowId, name, pid, bundlePath, exePath }) => {
    if (!windowId || !name) return [];
    const app: WindowApp = { name };
    if (typeof pid === "number" && pid > 0) app.pid = pid;
    if (typeof bundlePath === "string" && bundlePath) app.bundlePath = bundlePath;
    if (typeof exePath === "string" && exePath) app.exePath = exePath;
    return [[windowId, app]];
  });
}

/** Which application owns a window, according to the engine. */
export class WindowApps {
  private windowIdToAppCache = new Map<number, WindowApp>();
  private windowCacheTimestamp = 0;

  constructor(
    private readonly platform: NodeJS.Platform,
    private readonly getEngine: () => NativeEngine | null,
  ) {}

  /** What is known already. */
  find(sourceId: string): WindowApp | undefined {
    const number = extractWindowNumber(sourceId);
    return number ? this.windowIdToAppCache.get(number) : undefined;
  }

  refreshWindowIdToAppCache(): void {
    if (this.platform !== "darwin" && this.platform !== "win32") return;
    const isFresh = Date.now() - this.windowCacheTimestamp < WINDOW_CACHE_TTL;
    if (this.windowIdToAppCache.size > 0 && isFresh) return;
    const engine = this.getEngine();
    if (!engine?.listWindows) return;
    try {
      const entries = buildWindowCacheEntries(engine.listWindows());
      // An empty result is a transient failure: the previous list still names most windows.
      if (entries.length === 0) return;
      this.windowIdToAppCache = new Map(entries);
      this.windowCacheTimestamp = Date.now();
    } catch (error) {
      const failureText =
        this.platform === "win32"
          ? "listWindows native call (win) failed:"
          : "listWindows native call failed:";
      log.warn(failureText, errorText(error));
    }
  }
}
