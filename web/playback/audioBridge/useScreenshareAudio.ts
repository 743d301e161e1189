import type { RefObject } from "react";
import { supportsOpusInMp4 } from "../../platform/platform";
import { DamType } from "../../stores/vocabulary";
import type { HlsPort } from "../player/hlsPort";
import { type DAMClient, useDAMStreamData } from "../sync/damClient";
import { clearAudioPlaylistUrl } from "./lowLatencyPlaylist";
import { useAudioPresence } from "./useAudioPresence";
import { useClearAudioBridge } from "./useClearAudioBridge";
import { useOpusSegmentBridge } from "./useOpusSegmentBridge";

/** Gets a buffered screenshare's audio to the viewer where the media element can't play it. */
export function useScreenshareAudio(
  videoRef: RefObject<HTMLVideoElement | null>,
  client: DAMClient,
  port: HlsPort,
  manifestUrl: string | undefined,
  generation: number,
): void {
  const { damType, drmConfig } = useDAMStreamData(client);
  const isScreenshare = damType === DamType.MEDIAMTX;
  const clearAudioUrl = isScreenshare && drmConfig && manifestUrl ? clearAudioPlaylistUrl(manifestUrl) : null;
  useOpusSegmentBridge(
    videoRef,
    isScreenshare && !drmConfig && !supportsOpusInMp4(),
    manifestUrl,
    generation,
  );
  useClearAudioBridge(videoRef, client, clearAudioUrl, () => port.instance?.playingDate?.getTime());
  useAudioPresence(videoRef, client, !clearAudioUrl, port, generation);
}
