import { useEffect, useRef, useState } from "react";
import { createRoot } from "react-dom/client";
import { ensurePlaybackCookie, setActivePlaybackScope } from "../../../web/api/playbackAuth";
import { DeviceType } from "../../../web/platform/platform";
import { useClearAudioBridge } from "../../../web/playback/audioBridge/useClearAudioBridge";
import { useOpusSegmentBridge } from "../../../web/playback/audioBridge/useOpusSegmentBridge";
import { HlsPort } from "../../../web/playback/player/hlsPort";
import { DAMClient } from "../../../web/playback/sync/damClient";

/*
 * Plays a share's video beside one of the two audio bridges. No browser here needs them: this one plays Opus
 * itself, and none has FairPlay.
 */

const search = new URLSearchParams(location.search);
const manifestUrl = search.get("manifest") ?? "";
const [, region = "", serverIp = "", , roomId = ""] = manifestUrl.split("/").slice(1);
const isClearAudio = search.get("bridge") === "clear";

const ignore = () => {};
const port = new HlsPort({
  onReceivedMediaChange: ignore,
  onFatalError: (message) => console.error(message),
  onDrmKeySystemFailed: ignore,
  onSourceGone: ignore,
  onRequestCookieReissue: ignore,
  onRequestRecreate: ignore,
  getErrorContext: () => ({ roomId }),
  getCurrentManifestUrl: () => manifestUrl,
});
const client = new DAMClient({ roomId, assetId: roomId }, "Iris", DeviceType.DESKTOP);

function BridgePage() {
  const videoRef = useRef<HTMLVideoElement>(null);
  const [generation, setGeneration] = useState(0);
  useEffect(() => {
    const video = videoRef.current;
    if (!video) return;
    setActivePlaybackScope({
      kind: "screenshare",
      roomId,
      serverIp,
      region,
      meetingId: search.get("meeting") ?? "",
    });
    void ensurePlaybackCookie({ targetUrl: manifestUrl }).then(() => {
      const { hls, generation } = port.create(video, { lowLatency: true });
      setGeneration(generation);
      hls.loadSource(manifestUrl);
      void video.play();
    });
    return () => port.destroy();
  }, []);

  const audioUrl = manifestUrl.replace("index.m3u8", "au-index.m3u8");
  useOpusSegmentBridge(videoRef, !isClearAudio, manifestUrl, generation);
  useClearAudioBridge(videoRef, client, isClearAudio && generation > 0 ? audioUrl : null, () =>
    port.instance?.playingDate?.getTime(),
  );
  // biome-ignore lint/a11y/useMediaCaption: the picture of a clock
  return <video ref={videoRef} playsInline style={{ width: "100vw" }} />;
}

createRoot(document.getElementById("root") as HTMLElement).render(<BridgePage />);
