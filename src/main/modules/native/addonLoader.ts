import { createRequire } from "node:module";
import { join } from "node:path";
import { app } from "electron";
import { bridgeEvents } from "../../../shared/bridgeRoutes";
import { readAdvancedModeConfig } from "../core/advancedModeFile";
import { advancedModeFile, ROOT_DIR } from "../core/app";
import { Files, VIDEO_CODEC } from "../core/constants";
import { errorText } from "../core/errorText";
import { createLogger } from "../core/logging";
import { sendToMainWindow } from "../core/sendToMainWindow";
import { reportNativeError } from "../core/sentry";
import { NativeState } from "../core/state";
import { initializeStreamingCallbacks } from "./initializeStreamingCallbacks";
import type { NativeAddonInitConfig, NativeEngine } from "./nativeEngine";
import { normalizeBlockedProcesses } from "./normalizeBlockedProcesses";

const log = createLogger("NativeAddon");

const INIT_CONFIG: NativeAddonInitConfig = {
  logLevel: "info",
  streaming: { roomId: "" },
  video: { codec: VIDEO_CODEC, width: 1920, height: 1080, fps: 30, bitrate: 3_000_000 },
  audio: { enabled: true },
};

/** `DESKTOP_ENGINE_MODULE` names another module with the same contract. */
function enginePath(): string {
  const root = app.isPackaged ? process.resourcesPath : ROOT_DIR;
  const folder = process.platform === "darwin" ? "mac" : "win";
  return process.env.DESKTOP_ENGINE_MODULE || join(root, "assets/platform", folder, Files.NATIVE_ADDON);
}

const methodNames = (engine: NativeEngine): string[] => Object.keys(engine);

function keepBlockedProcesses(report: unknown): void {
  const state = normalizeBlockedProcesses(report);
  NativeState.setBlockedProcesses(state);
  sendToMainWindow(bridgeEvents.blockedProcesses, state);
}

/** Returns the engine, loading and initialising it when needed; null when that fails. Never throws. */
export function loadNativeAddonV2(): NativeEngine | null {
  const loaded = NativeState.getAddonV2();
  if (loaded) return loaded;
  const path = enginePath();
  log.debug("Loading native addon:", { platform: process.platform, path, isPackaged: app.isPackaged });
  try {
    const engine: NativeEngine = createRequire(__filename)(path);
    log.info("✅ Native addon V2 loaded successfully");
    log.debug("Engine methods:", methodNames(engine));
    if (!initialize(engine)) return null;
    followBlockedProcesses(engine);
    initializeStreamingCallbacks(engine);
    NativeState.setAddonV2(engine);
    return engine;
  } catch (error) {
    const message = errorText(error);
    log.error("❌ Failed to load V2 native addon:", message);
    if (/NODE_MODULE_VERSION/.test(message)) {
      log.warn("The engine was built for another runtime and must be rebuilt");
      log.warn("Versions:", { node: process.versions.node, shell: process.versions.electron });
    }
    reportNativeError("addon-load", error, { addonPath: path, versions: { ...process.versions } });
    return null;
  }
}

function initialize(engine: NativeEngine): boolean {
  if (!engine.initialize) {
    const availableFunctions = methodNames(engine);
    log.error("Initialize function not found, available:", availableFunctions);
    reportNativeError("addon-load", "Initialize function not found in native addon", { availableFunctions });
    return true;
  }
  log.info("Advanced mode", readAdvancedModeConfig(advancedModeFile()) ? "enabled" : "disabled");
  const initResult = engine.initialize(INIT_CONFIG);
  if (initResult === true) {
    log.info("✅ V2 native addon initialized successfully");
    return true;
  }
  log.error("Failed to initialize native addon, it answered:", initResult);
  reportNativeError("addon-initialize", "Failed to initialize native addon", { initResult });
  return false;
}

function followBlockedProcesses(engine: NativeEngine): void {
  engine.onBlockedProcessesChanged?.(keepBlockedProcesses);
  if (!engine.checkBlockedProcesses) return;
  try {
    const report: unknown = engine.checkBlockedProcesses();
    if (typeof report === "object" && report !== null) keepBlockedProcesses(report);
  } catch (error) {
    log.warn("Failed to perform initial blocked-process check:", error);
  }
}

/** The older name, under which the older streaming operations load the engine. */
export const loadNativeAddon = loadNativeAddonV2;

/** The loaded engine, or null; never loads it. */
export function getNativeAddon(): NativeEngine | null {
  return NativeState.getAddonV2();
}

/** Calls an engine method by name; null without the engine or the method, and when it throws. */
export function callNativeMethod(methodName: keyof NativeEngine, ...args: unknown[]): unknown {
  const engine = getNativeAddon();
  const method = engine?.[methodName] as ((...args: unknown[]) => unknown) | undefined;
  if (!method) {
    log.warn(`Native method not available: ${methodName}`);
    return null;
  }
  try {
    const answer = method.apply(engine, args);
    log.info(`Native method called: ${methodName}`);
    return answer;
  } catch (error) {
    log.error(`Native method failed: ${methodName}`, error);
    reportNativeError(`addon-method-${methodName}`, error, { args });
    return null;
  }
}
