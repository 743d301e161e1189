import { delay } from "../lib/delay";
import { hasWebKitMediaKeys } from "./platform";

export type HardwareKeySystem = "fairplay" | "playready" | "widevine";

const SESSION_TEST_MS = 5000;
const RETRY_MS = 3000;
const VIDEO = 'video/mp4; codecs="avc1.42E01E"';
const PLAYREADY_CANDIDATES = [
  { keySystem: "com.microsoft.playready.hardware" },
  { keySystem: "com.microsoft.playready.recommendation", robustness: "3000" },
];
const PLAYREADY_SYSTEM_ID = "9a04f07998404286ab92e65be0885f95";

/** "transient" may succeed a moment later; "failed" never will. */
type SessionTest = "ok" | "failed" | "transient";

const hardwareDrmProbeResult: { supported?: boolean; keySystem?: HardwareKeySystem } = {};
let running: Promise<boolean> | undefined;

export const isHardwareDrmSupported = (): boolean => hardwareDrmProbeResult.supported === true;

export const detectedHardwareKeySystem = (): HardwareKeySystem | undefined =>
  hardwareDrmProbeResult.supported ? hardwareDrmProbeResult.keySystem : undefined;

function requestAccess(keySystem: string, robustness?: string): Promise<MediaKeySystemAccess> {
  const videoCapabilities = [{ contentType: VIDEO, ...(robustness && { robustness }) }];
  return navigator.requestMediaKeySystemAccess(keySystem, [{ initDataTypes: ["cenc"], videoCapabilities }]);
}

/** The smallest init data that yields a licence request: a PSSH box without keys. */
export function buildPlayReadyProbePssh(): Uint8Array<ArrayBuffer> {
  const box = new Uint8Array(36);
  const view = new DataView(box.buffer);
  view.setUint32(0, box.length);
  box.set(new TextEncoder().encode("pssh"), 4);
  box.set(PLAYREADY_SYSTEM_ID.match(/../g)?.map((byte) => Number.parseInt(byte, 16)) ?? [], 12);
  view.setUint32(28, 4);
  return box;
}

const isNotSupported = (error: unknown): error is Error =>
  error instanceof Error && error.name === "NotSupportedError";

/** Windows grants access even where no session can be created. The excepted error code is temporary. */
export function isPlayReadyUnavailableError(error: unknown): boolean {
  if (!isNotSupported(error)) return false;
  const isTransient = /\((2147750152|0x80041108)\)/i.test(error.message);
  return error.message.includes("Failed to create MF PR CdmSession") && !isTransient;
}

async function probePlayReadySession(access: MediaKeySystemAccess): Promise<SessionTest> {
  let session: MediaKeySession;
  try {
    session = (await access.createMediaKeys()).createSession();
  } catch (error) {
    return isNotSupported(error) ? "failed" : "transient";
  }
  let timer: ReturnType<typeof setTimeout> | undefined;
  try {
    await Promise.race([
      session.generateRequest("cenc", buildPlayReadyProbePssh()),
      new Promise((resolve) => {
        timer = setTimeout(resolve, SESSION_TEST_MS);
      }),
    ]);
    return "ok";
  } catch (error) {
    return isPlayReadyUnavailableError(error) ? "failed" : "ok";
  } finally {
    clearTimeout(timer);
    await session.close().catch(() => undefined);
  }
}

function found(keySystem: HardwareKeySystem): true {
  hardwareDrmProbeResult.supported = true;
  hardwareDrmProbeResult.keySystem = keySystem;
  return true;
}

async function probe(): Promise<boolean> {
  if (hasWebKitMediaKeys() || "webkitGenerateKeyRequest" in HTMLMediaElement.prototype) {
    return found("fairplay");
  }
  const needsSessionTest = /Windows|ZoomApps\//.test(navigator.userAgent);
  let mayChange = false;
  for (const { keySystem, robustness } of PLAYREADY_CANDIDATES) {
    try {
      const access = await requestAccess(keySystem, robustness);
      const test = needsSessionTest ? await probePlayReadySession(access) : "ok";
      if (test === "ok") return found("playready");
      mayChange ||= test === "transient";
    } catch {
      // Try the next key system.
    }
  }
  try {
    await requestAccess("com.widevine.alpha", "HW_SECURE_ALL");
    return found("widevine");
  } catch (error) {
    if (isNotSupported(error) && !mayChange) hardwareDrmProbeResult.supported = false;
    return false;
  }
}

/** A failure may be temporary, and a viewer whose device is called unable gets no video. */
async function probeTwice(): Promise<boolean> {
  const isFound = await probe();
  if (isFound || hardwareDrmProbeResult.supported === false) return isFound;
  await delay(RETRY_MS);
  return probe();
}

/** Whether this device can keep protected frames inside its hardware. Never rejects. */
export function detectHardwareDrm(): Promise<boolean> {
  if (hardwareDrmProbeResult.supported !== undefined)
    return Promise.resolve(hardwareDrmProbeResult.supported);
  if (typeof window === "undefined") return Promise.resolve(false);
  running ??= probeTwice().finally(() => {
    running = undefined;
  });
  return running;
}
