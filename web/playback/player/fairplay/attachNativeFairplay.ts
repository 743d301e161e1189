import { delay } from "../../../lib/delay";
import { sessionBearerHeaders } from "../../../platform/sessionBearer";
import { keyIdFromSkdUri, LICENSE_TIMEOUT_MS } from "../drm/license";
import { createWebKitMediaKeys, type WebKitKeySession, type WebKitVideoElement } from "./webkitElement";

const SKD = "skd://";

export const isLicenseRefusal = (status: number, bytes: number): boolean =>
  status === 401 || status === 403 || (status === 200 && bytes === 0);

/** Limits the license requests of one source: Safari asks again for a key as long as it lacks it. */
export function createLicenseBudget(limit = 2) {
  const attempts = new Map<string, number>();
  const licensed = new Set<string>();
  let refused = false;
  const canRetry = (key: string) => !refused && (attempts.get(key) ?? 0) < limit;
  return {
    canRetry,
    /** Counts an attempt. Returns false when none is left. */
    begin(key: string): boolean {
      if (!canRetry(key)) return false;
      attempts.set(key, (attempts.get(key) ?? 0) + 1);
      return true;
    },
    succeeded: (key: string) => void licensed.add(key),
    isLicensed: (key: string) => licensed.has(key),
    /** For when the element will ask for its keys again. */
    forgetLicensed(): void {
      for (const key of licensed) attempts.delete(key);
      licensed.clear();
    },
    /** For an attempt that was interrupted. */
    forget: (key: string) => void attempts.delete(key),
    markRefused(): void {
      refused = true;
    },
    /** @public */
    reset(): void {
      attempts.clear();
      licensed.clear();
      refused = false;
    },
    get refused(): boolean {
      return refused;
    },
  };
}

export type LicenseBudget = ReturnType<typeof createLicenseBudget>;

export interface NativeFairplayOptions {
  certificate: Uint8Array;
  budget: LicenseBudget;
  licenseUrlFor(kid: string | undefined): string;
  onLicensed(): void;
  onFailure(kind: "refused" | "failed"): void;
  onKeySystemFailed(): void;
  /** The service may not know yet that this viewer watches the room, so one refusal is not final. */
  refusedRetryMs?: number;
  failedRetryMs?: number;
}

/**
 * Handles the element's legacy WebKit key requests with licenses from the service's proxy. Returns the function that ends
 * it.
 */
export function attachNativeFairplay(video: WebKitVideoElement, options: NativeFairplayOptions): () => void {
  const ending = new AbortController();
  handleKeyRequests(video, { ...options, signal: ending.signal });
  return () => ending.abort();
}

function handleKeyRequests(
  video: WebKitVideoElement,
  options: NativeFairplayOptions & { signal: AbortSignal },
): void {
  const { certificate, budget, refusedRetryMs = 20_000, failedRetryMs = 2000 } = options;
  const inProgress = new Set<string>();
  const source = new AbortController();
  const signal = AbortSignal.any([options.signal, source.signal]);

  /** Returns how the exchange ended; rejects when the signal aborts. */
  async function exchange(session: WebKitKeySession, key: string, url: string, challenge: BufferSource) {
    let wasRefused = false;
    while (budget.begin(key)) {
      const { status, license } = await requestLicense(url, challenge, key, signal);
      if (status >= 200 && status < 300 && license.length > 0) {
        session.update(license);
        budget.succeeded(key);
        return "licensed";
      }
      const isRefusal = isLicenseRefusal(status, license.length);
      if (!budget.canRetry(key) || (isRefusal && wasRefused)) return isRefusal ? "refused" : "failed";
      wasRefused ||= isRefusal;
      await delay(isRefusal ? refusedRetryMs : failedRetryMs, signal);
    }
    console.warn(`[FairPlay] licence budget spent for this source (key ${key})`);
    return budget.refused ? "refused" : "failed";
  }

  function onNeedKey(event: Event): void {
    const { initData } = event as Event & { initData: Uint8Array };
    const kid = keyIdFromSkdUri(skdUriFromInitData(initData));
    const contentId = contentIdFromInitData(initData);
    const key = kid ?? contentId;
    if (budget.isLicensed(key) || inProgress.has(key)) return;
    let session: WebKitKeySession;
    try {
      if (!video.webkitKeys) video.webkitSetMediaKeys(createWebKitMediaKeys());
      if (!video.webkitKeys) throw new Error("The element took no media keys");
      session = video.webkitKeys.createSession(
        "video/mp4",
        buildSessionData(initData, contentId, certificate),
      );
    } catch (error) {
      console.error(`[FairPlay] key system unavailable for key ${key}: ${error}`);
      options.onKeySystemFailed();
      options.onFailure("failed");
      return;
    }
    inProgress.add(key);
    const onMessage = async (message: Event) => {
      const challenge = (message as Event & { message: BufferSource }).message;
      const outcome = await exchange(session, key, options.licenseUrlFor(kid), challenge).catch(
        () => "failed" as const,
      );
      inProgress.delete(key);
      if (signal.aborted) return;
      if (outcome === "refused") budget.markRefused();
      if (outcome === "licensed") options.onLicensed();
      else options.onFailure(outcome);
    };
    session.addEventListener("webkitkeymessage", onMessage, { signal });
  }

  /** Safari asks for the keys of each source that it loads, also when it has had them before. */
  function onLoadStart(): void {
    source.abort();
    budget.forgetLicensed();
    for (const key of inProgress) budget.forget(key);
    handleKeyRequests(video, options);
  }

  video.addEventListener("webkitneedkey", onNeedKey, { signal });
  video.addEventListener("loadstart", onLoadStart, { signal });
}

/** Resolves with status 0 when the network fails; rejects only when the signal aborts. */
async function requestLicense(url: string, challenge: BufferSource, key: string, signal: AbortSignal) {
  let result = { status: 0, license: new Uint8Array() };
  try {
    const headers = { "Content-Type": "application/octet-stream", ...sessionBearerHeaders() };
    const response = await fetch(url, {
      method: "POST",
      headers,
      body: challenge,
      signal: AbortSignal.any([signal, AbortSignal.timeout(LICENSE_TIMEOUT_MS)]),
    });
    result = { status: response.status, license: new Uint8Array(await response.arrayBuffer()) };
    if (!response.ok || result.license.length === 0) {
      console.warn(`[FairPlay] licence ${result.status} (${result.license.length} bytes) for key ${key}`);
    }
  } catch (error) {
    if (!signal.aborted) console.warn(`[FairPlay] licence request failed for key ${key}: ${error}`);
  }
  signal.throwIfAborted();
  return result;
}

const initDataText = (initData: Uint8Array) =>
  new TextDecoder("utf-16le").decode(initData.subarray(0, initData.length & ~1));

export function skdUriFromInitData(initData: Uint8Array): string {
  const text = initDataText(initData);
  return text.includes(SKD) ? text.slice(text.indexOf(SKD)).replace(/\0+$/, "") : "";
}

export function contentIdFromInitData(initData: Uint8Array): string {
  const text = initDataText(initData);
  const rest = text.includes(SKD) ? text.slice(text.indexOf(SKD) + SKD.length) : text;
  const uuid = text.includes(SKD) ? /^[\da-f-]{36}/i.exec(rest)?.[0] : undefined;
  return uuid ?? rest.split(":")[0] ?? "";
}

/** The init data, then the content id in UTF-16 and the certificate, each after its length; all little-endian. */
export function buildSessionData(
  initData: Uint8Array,
  contentId: string,
  certificate: Uint8Array,
): Uint8Array {
  const idAt = initData.length + 4;
  const certificateAt = idAt + contentId.length * 2 + 4;
  const bytes = new Uint8Array(certificateAt + certificate.length);
  const view = new DataView(bytes.buffer);
  bytes.set(initData);
  view.setUint32(idAt - 4, contentId.length * 2, true);
  for (let index = 0; index < contentId.length; index++)
    view.setUint16(idAt + index * 2, contentId.charCodeAt(index), true);
  view.setUint32(certificateAt - 4, certificate.length, true);
  bytes.set(certificate, certificateAt);
  return bytes;
}
