import { useEffect, useEffectEvent, useState } from "react";
import { isDrmMediaPackageAsset } from "../../../analytics/drmAssets";
import { damApi } from "../../../api/damApi";
import { type MediaPackageChannel, mediaPackageApi } from "../../../api/mediaPackageApi";
import { playbackAuthHeaders, setActivePlaybackScope } from "../../../api/playbackAuth";
import { delay } from "../../../lib/delay";
import { retryPress } from "../../../lib/retry";
import { onMissedEvents } from "../../../realtime/socket";
import { DamType, PlaybackMode } from "../../../stores/vocabulary";

const CHANNEL_PROBES = 10;
const CHANNEL_PROBE_INTERVAL_MS = 3000;
const HEAD_RETRIES = 5;
const HEAD_RETRY_MS = 1500;

export interface PreviewStream {
  url: string;
  mode: PlaybackMode;
  /** Seconds, where the service knows it. */
  duration?: number;
  /** Its media start a little after its playlist. */
  hasMediaOffset?: boolean;
}

interface PreviewTarget {
  assetId: string | undefined;
  damType: DamType | undefined;
  /** A cloud file that is prepared again keeps its id. */
  createdAt: string | number | undefined;
  /** This page has just uploaded it: storage may not serve its playlist yet. */
  isFreshUpload: boolean;
}

/** Where the selected buffered file plays from: undefined while that is looked up, null when it failed. */
export function usePreviewUrl({
  assetId,
  damType,
  createdAt,
  isFreshUpload,
}: PreviewTarget): PreviewStream | null | undefined {
  const [found, setFound] = useState<
    Pick<PreviewTarget, "assetId" | "createdAt"> & { stream: PreviewStream | null }
  >();
  // Read once for each file: when its preparation is over, the preview must not begin anew.
  const isFresh = useEffectEvent(() => isFreshUpload);

  useEffect(() => {
    if (!assetId || !damType) return;
    const lookup = new AbortController();
    let hasFailed = false;
    const find = () => {
      hasFailed = false;
      const finding =
        damType === DamType.MEDIAPACKAGE
          ? findChannelStream(assetId, lookup.signal)
          : findPreviewStream(damType, assetId, isFresh(), lookup.signal);
      finding.then(
        (stream) => lookup.signal.aborted || setFound({ assetId, createdAt, stream }),
        (error: unknown) => {
          if (lookup.signal.aborted) return;
          console.error("[DesktopContent] Failed to get DAM preview URL:", error);
          hasFailed = true;
          setFound({ assetId, createdAt, stream: null });
        },
      );
    };
    find();
    const stopHearing = onMissedEvents(() => {
      if (hasFailed) find();
    });
    return () => {
      stopHearing();
      lookup.abort();
      setFound(undefined);
    };
  }, [assetId, damType, createdAt]);

  return found?.assetId === assetId && found?.createdAt === createdAt ? found?.stream : undefined;
}

async function findPreviewStream(
  damType: DamType,
  assetId: string,
  isFreshUpload: boolean,
  signal: AbortSignal,
): Promise<PreviewStream> {
  for (let attempt = 0; ; attempt++) {
    const { url, mode } = await retryPress(() => damApi.getPreviewUrl(damType, assetId), signal);
    if (!isFreshUpload || attempt >= HEAD_RETRIES || (await isServed(url, signal))) return { url, mode };
    await delay(HEAD_RETRY_MS);
    signal.throwIfAborted();
  }
}

/** None for a protected channel. */
export const mediaPackagePreviewUrl = (channel: MediaPackageChannel): string | undefined =>
  isDrmMediaPackageAsset(channel.channelId)
    ? undefined
    : channel.directPreviewUrl || channel.cloudfrontPlaybackUrl || channel.directPlaybackUrl;

/** A channel that is just being filled serves its first segment a moment after it was pushed. */
async function findChannelStream(channelId: string, signal: AbortSignal): Promise<PreviewStream | null> {
  setActivePlaybackScope({ kind: "preview", damType: DamType.MEDIAPACKAGE, assetId: channelId });
  for (let attempt = 0; attempt < CHANNEL_PROBES; attempt++) {
    const probe = await mediaPackageApi.probePlayback(channelId).catch(() => undefined);
    signal.throwIfAborted();
    if (probe?.ready && probe.duration) break;
    await delay(CHANNEL_PROBE_INTERVAL_MS, signal);
  }
  // Read last: its URL names the first segment's time.
  const channel = await mediaPackageApi.getChannel(channelId);
  signal.throwIfAborted();
  const url = mediaPackagePreviewUrl(channel);
  if (!url) return null;
  return { url, mode: PlaybackMode.REMUX, duration: channel.metadataDuration, hasMediaOffset: true };
}

const isServed = (url: string, signal: AbortSignal) =>
  fetch(url, { method: "HEAD", credentials: "include", headers: playbackAuthHeaders(url), signal }).then(
    ({ ok }) => ok,
    () => false,
  );
