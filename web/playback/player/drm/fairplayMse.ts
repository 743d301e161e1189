import Hls, { type DRMSystemConfiguration, type HlsConfig, type ILogger, LevelKey } from "hls.js";
import { reportedPath } from "../../../platform/redactUrl";
import type { DrmConfig } from "../../../realtime/events/files";
import { FAIRPLAY, openLicenseRequest } from "./keySystemConfig";
import { FAIRPLAY_MSE_STORAGE_KEY } from "./keySystems";
import {
  buildDrmLicenseUrl,
  type DrmLicenseBinding,
  keyIdFromKeyUri,
  keyIdOfDecryptData,
  keyIdToHex,
  licenseUrlWithKid,
} from "./license";

// FairPlay only runs on customers' Apple devices, so this path logs every step for support.
const TAG = "[FairPlay MSE]";
const log = (...parts: unknown[]) => console.info(TAG, ...parts);

const logKeySystemLine = (...parts: unknown[]) => {
  if (parts[0] === "[eme]:") log(...parts);
};
const libraryLogger: ILogger = {
  trace: () => {},
  debug: logKeySystemLine,
  log: logKeySystemLine,
  info: logKeySystemLine,
  warn: (...parts) => console.warn(TAG, ...parts),
  error: (...parts) => console.error(TAG, ...parts),
};

/** The hls.js settings for FairPlay over Media Source Extensions. */
export function fairplayMseConfig(
  fairplay: NonNullable<DrmConfig["fairplay"]>,
  binding: DrmLicenseBinding,
): Partial<HlsConfig> {
  return {
    emeEnabled: true,
    debug: libraryLogger,
    drmSystems: {
      [FAIRPLAY]: {
        licenseUrl: buildDrmLicenseUrl(fairplay.licenseUrl, binding),
        serverCertificateUrl: fairplay.certificateUrl,
        generateRequest: adoptKeyId,
      },
    },
    requestMediaKeySystemAccessFunc: requestAccess,
    licenseXhrSetup(request, _url, { keySystem, decryptdata }, challenge) {
      if (!keySystem.startsWith(FAIRPLAY)) return;
      const kid = keyIdOfDecryptData(decryptdata);
      if (!kid) {
        console.error(
          TAG,
          `licence request: no key id (tenc or skd) for "${decryptdata.uri}" — the proxy will refuse it`,
        );
        return;
      }
      openLicenseRequest(request, `${licenseUrlWithKid(fairplay, binding, kid)}&mse=1`);
      log(`sinf request kid=${kid} — SPC ${challenge.byteLength} bytes`);
    },
    licenseResponseCallback(request) {
      const license = request.response as ArrayBuffer;
      const bytes = license?.byteLength ?? 0;
      log(
        `licence response: HTTP ${request.status}, CKC ${bytes} bytes${bytes ? "" : " (EMPTY — refused by /drm/auth?)"}`,
      );
      return license;
    },
  };
}

/** A FairPlay key tag has no key id of its own; hls.js needs the real one to match keys to sessions. */
const adoptKeyId: DRMSystemConfiguration["generateRequest"] = (initDataType, initData, { decryptdata }) => {
  const kid = decryptdata && (keyIdToHex(decryptdata.keyId) ?? keyIdFromKeyUri(decryptdata.uri));
  if (kid) {
    decryptdata.keyId = Uint8Array.from(kid.match(/../g) ?? [], (byte) => Number.parseInt(byte, 16));
    LevelKey.setKeyIdForUri(decryptdata.uri, decryptdata.keyId);
    log(`keyId set to KID ${kid} (${initDataType})`);
  } else if (decryptdata) {
    console.warn(TAG, `generateRequest (${initDataType}): no KID in "${decryptdata.uri}" — keyId left as is`);
  }
  return { initDataType, initData };
};

async function requestAccess(
  keySystem: string,
  configurations: MediaKeySystemConfiguration[],
): Promise<MediaKeySystemAccess> {
  const asked = configurations.map(({ initDataTypes, videoCapabilities }) => ({
    initDataTypes,
    video: videoCapabilities?.map(({ contentType }) => contentType),
  }));
  log(`requesting key-system access: ${keySystem}`, JSON.stringify(asked));
  try {
    const access = await navigator.requestMediaKeySystemAccess(keySystem, configurations);
    log(`key-system access GRANTED: ${keySystem}`);
    return access;
  } catch (error) {
    console.error(TAG, `key-system access DENIED: ${keySystem} — ${error}`);
    throw error;
  }
}

export function attachFairplayDiagnostics(hls: Hls, video: HTMLVideoElement, signal: AbortSignal): void {
  log(
    `on (set localStorage "${FAIRPLAY_MSE_STORAGE_KEY}" to "0" to opt out); MediaSource=${"MediaSource" in window} ManagedMediaSource=${"ManagedMediaSource" in window}`,
  );
  hls.on(Hls.Events.MANIFEST_PARSED, (_, { levels }) => log(`manifest parsed: ${levels.length} level(s)`));
  hls.on(Hls.Events.MEDIA_ATTACHED, () => log("media attached"));
  hls.on(Hls.Events.KEY_LOADED, (_, { keyInfo }) => log(`key ready: ${keyInfo.decryptdata.uri}`));
  hls.once(Hls.Events.FRAG_BUFFERED, (_, { frag }) =>
    log(`first fragment buffered: ${reportedPath(frag.url)}`),
  );
  hls.on(Hls.Events.ERROR, (_, { type, details, fatal, error, response }) => {
    const isKeySystem = type === Hls.ErrorTypes.KEY_SYSTEM_ERROR;
    const isMedia = type === Hls.ErrorTypes.MEDIA_ERROR && details !== Hls.ErrorDetails.FRAG_GAP;
    if (!isKeySystem && !isMedia && !fatal) return;
    const parts = [
      isKeySystem && "KEY-SYSTEM",
      `${type}/${details}`,
      fatal && "(fatal)",
      error?.message && `— ${error.message}`,
      response?.code && `HTTP ${response.code}`,
    ];
    console.error(TAG, parts.filter(Boolean).join(" "));
  });
  if (hls.config.lowLatencyMode) logLiveStart(hls, video, signal);
}

function logLiveStart(hls: Hls, video: HTMLVideoElement, signal: AbortSignal): void {
  const { lowLatencyMode, liveSyncDuration, liveMaxLatencyDuration, maxLiveSyncPlaybackRate } = hls.config;
  log(
    "live sync:",
    JSON.stringify({ lowLatencyMode, liveSyncDuration, liveMaxLatencyDuration, maxLiveSyncPlaybackRate }),
  );
  let isLogged = false;
  const onFrame = () => {
    if (isLogged || signal.aborted || video.videoWidth === 0) return;
    isLogged = true;
    const date = hls.playingDate;
    const behindClock = date ? ((Date.now() - date.getTime()) / 1000).toFixed(2) : "?";
    log(
      `first frame rendered: ${video.videoWidth}x${video.videoHeight}, latency ${hls.latency.toFixed(2)} s behind the playlist edge, ${behindClock} s behind wall clock (PDT)`,
    );
  };
  if (typeof video.requestVideoFrameCallback === "function") video.requestVideoFrameCallback(onFrame);
  else for (const event of ["timeupdate", "playing"]) video.addEventListener(event, onFrame, { signal });
}
