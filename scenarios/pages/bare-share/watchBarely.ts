import Hls from "hls.js";
import workerPath from "hls.js/dist/hls.worker.js?url";
import type { DrmConfig } from "../../../web/realtime/events/files";

/** Plays a share with plain hls.js, tuned for low latency like the product. */
export function watchBarely(url: string, license?: DrmConfig["widevine"]): void {
  const video = document.createElement("video");
  video.style.cssText = "display: block; width: 100vw; height: 100vh";
  document.body.append(video);
  const hls = new Hls({
    workerPath,
    lowLatencyMode: true,
    liveSyncDuration: 0.5,
    liveMaxLatencyDuration: 12,
    maxLiveSyncPlaybackRate: 1.3,
    backBufferLength: 0,
    preferManagedMediaSource: false,
    ...(license && {
      emeEnabled: true,
      drmSystems: { "com.widevine.alpha": { licenseUrl: license.licenseUrl } },
    }),
  });
  hls.attachMedia(video);
  hls.loadSource(url);
  void video.play();
}
