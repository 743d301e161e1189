import { type RefObject, useEffect, useEffectEvent, useRef, useState } from "react";
import { isDrmAsset } from "../../../analytics/drmAssets";
import { trackPreviewAction } from "../../../analytics/trackPreviewAction";
import { usePlaybackCookieRefresher } from "../../../api/usePlaybackCookieRefresher";
import { findUploadOf } from "../../../ingest/upload/queue/uploadQueue";
import { latestFilmAtom } from "../../../playback/publisher/presentedFilm";
import { drmActiveAtom } from "../../../policy/securityState";
import { NO_PROTECTED_PREVIEW_TEXT } from "../../../policy/securityTexts";
import { onMissedEvents } from "../../../realtime/socket";
import { storedPositions } from "../../../sources/popover/preview/storedPositions";
import { activeDamAssetIdAtom } from "../../../stores/activityState";
import { shownSourceAtom } from "../../../stores/presentation";
import { progressiveSeekOf } from "../../../stores/progressiveSeek";
import { selectedSourceAtom } from "../../../stores/selectedSource";
import { atom, sharedStore, useAtomValue } from "../../../stores/sharedStore";
import { mediaPackageQueueAtom, uploadQueueAtom } from "../../../stores/uploadQueueState";
import { DamType } from "../../../stores/vocabulary";
import { isEncrypted, isPresentedWithDrmAtom } from "../../../streaming/protectionBlock";
import { isModeSwitchInProgress, setModeSwitchInProgress } from "../../../streaming/store/streamingGuards";
import { isStoppedByHandAtom, playbackStateAtom } from "../../../streaming/store/streamingState";
import { streamingStoreActions } from "../../../streaming/store/streamingStoreActions";
import { DrmBadge } from "../../../ui/DrmBadge";
import { useFrameInterval } from "../../../webrtc/frames/useFrameInterval";
import { NO_OVERLAY, type PreviewOverlayState } from "../previewRules";
import type { PreviewSource, PreviewTransport } from "../previewSource";
import { BufferedPreview, type PreviewContext, type PreviewFlags } from "./BufferedPreview";
import { useBufferedPreviewPlaybackSync } from "./useBufferedPreviewPlaybackSync";
import { type PreviewStream, usePreviewUrl } from "./usePreviewUrl";
import { useSealedChannelPreviewRefresh } from "./useSealedChannelPreviewRefresh";

const IDLE: PreviewFlags = {
  hasPlayableContent: false,
  isBuffering: false,
  isSeekTransitioning: false,
  isSeekDeferred: false,
};
const UNAVAILABLE: PreviewOverlayState = { kind: "error", text: "Preview is not available" };

const shownUploadAtom = atom((get) =>
  findUploadOf(get(uploadQueueAtom), get(shownSourceAtom)?.damFile?.assetId),
);
// Apart, so that the upload's progress does not render the preview.
const uploadStatusAtom = atom((get) => get(shownUploadAtom)?.status);
const segmenterAtom = atom((get) => {
  const upload = get(shownUploadAtom);
  return upload?.status === "processing" ? progressiveSeekOf(get, upload.id) : null;
});

const shownChannelAtom = atom((get) => {
  const assetId = get(shownSourceAtom)?.damFile?.assetId;
  return get(mediaPackageQueueAtom).find(({ channelId }) => channelId === assetId);
});
const channelStatusAtom = atom((get) => get(shownChannelAtom)?.status);
const knownDurationAtom = atom((get) => get(shownUploadAtom)?.duration ?? get(shownChannelAtom)?.duration);
/** A channel without an item was filled elsewhere. */
const hasChannelMediaAtom = atom((get) => {
  const { status, ingestStart } = get(shownChannelAtom) ?? { status: "ready" };
  return status === "ready" || ingestStart !== undefined;
});
const isPreviewPlayingAtom = atom((get) => get(playbackStateAtom)?.isPlaying === true);
const isShownEncryptedAtom = atom((get) => isEncrypted(get, get(shownSourceAtom)?.damFile));

/** A buffered file, played from the same HLS stream as the viewers get. */
export function useBufferedPreview(videoRef: RefObject<HTMLVideoElement | null>): PreviewSource | null {
  const file = useAtomValue(shownSourceAtom)?.damFile;
  const uploadStatus = useAtomValue(uploadStatusAtom);
  const knownDuration = useAtomValue(knownDurationAtom);
  const onProgressiveSeek = useAtomValue(segmenterAtom);
  const isPresenting = useAtomValue(activeDamAssetIdAtom) === file?.assetId;
  const hasDrm = useAtomValue(isPresenting ? isPresentedWithDrmAtom : drmActiveAtom);
  const isUnencrypted = useAtomValue(isShownEncryptedAtom) === false;
  const isDrmPreview = isDrmAsset(file?.assetId, hasDrm && !isUnencrypted);
  const hasChannelMedia = useAtomValue(hasChannelMediaAtom);
  const isPlayable = uploadStatus !== "queued" && uploadStatus !== "uploading" && hasChannelMedia;

  const stream = usePreviewUrl({
    assetId: isPlayable && !isDrmPreview ? file?.assetId : undefined,
    damType: file?.damType,
    createdAt: file?.createdAt,
    isFreshUpload: uploadStatus === "processing" || uploadStatus === "completed",
  });
  const totalDuration = knownDuration || file?.metadataDuration || stream?.duration;
  const { preview, flags, hasFailed } = useHlsPreviewPlayer(videoRef, stream, {
    assetId: file?.assetId,
    totalDuration,
    onProgressiveSeek,
  });
  const [closedUrl, setClosedUrl] = useState<{ stream: PreviewStream; url: string }>();
  useSealedChannelPreviewRefresh({
    assetId: file?.damType === DamType.MEDIAPACKAGE && preview ? file.assetId : undefined,
    isSealed: useAtomValue(channelStatusAtom) === "ready",
    previewUrl: closedUrl && closedUrl.stream === stream ? closedUrl.url : stream?.url,
    isPlaying: useAtomValue(isPreviewPlayingAtom),
    onRefresh(url) {
      if (!stream) return;
      setClosedUrl({ stream, url });
      preview?.replaceUrl(url);
    },
  });
  usePlaybackCookieRefresher(preview !== null);
  useBufferedPreviewPlaybackSync();
  usePositionHandover(file?.assetId, isDrmPreview || stream === null || hasFailed);

  const presentedId = useRef<string>(undefined);
  useEffect(() => {
    // Another player would take a decoder and the film's bandwidth once more, where nobody sees it.
    if (isPresenting) preview?.setPlaying(false);
    else if (file && file.assetId === presentedId.current) {
      // After a loss, the next start goes on as the room was.
      const isLost = !sharedStore.get(isStoppedByHandAtom);
      const isLooping = isLost && sharedStore.get(latestFilmAtom)?.loop === true;
      const currentTime = storedPositions.get(file);
      // A protected film has no player here that could tell it.
      if (!preview) streamingStoreActions.setPlaybackState({ currentTime, isLooping });
      preview?.setLoop(isLooping);
      preview?.seek(currentTime, false);
    }
    presentedId.current = isPresenting ? file?.assetId : undefined;
  }, [isPresenting, preview, file]);

  if (!file) return null;
  const isUnavailable = !isPresenting && (stream === null || hasFailed);
  return {
    hasVideo: preview !== null,
    isAutoplaying: false,
    overlay: isUnavailable ? UNAVAILABLE : overlayOf(flags),
    replacement: isDrmPreview ? <ProtectedPreview /> : undefined,
    isDisabled: !flags.hasPlayableContent,
    transport: preview ? transportOf(preview, flags, totalDuration) : undefined,
  };
}

/** Plays a stream on the element for as long as it is given. hls.js is loaded with the first one. */
function useHlsPreviewPlayer(
  videoRef: RefObject<HTMLVideoElement | null>,
  stream: PreviewStream | null | undefined,
  context: PreviewContext,
) {
  const [shown, setShown] = useState<{ stream: PreviewStream; preview: BufferedPreview }>();
  const [flags, setFlags] = useState(IDLE);
  const [hasFailed, setFailed] = useState(false);
  const getContext = useEffectEvent(() => context);
  const preview = shown && shown.stream === stream ? shown.preview : null;
  const { getFrameIntervalSeconds } = useFrameInterval({ videoRef, videoReady: preview !== null });

  useEffect(() => {
    const video = videoRef.current;
    if (!video || !stream) return;
    const lifetime = new AbortController();
    const { signal } = lifetime;
    async function open(video: HTMLVideoElement, stream: PreviewStream): Promise<void> {
      const { HlsPreviewPlayer } = await import("./HlsPreviewPlayer");
      if (signal.aborted) return;
      let gaveUpAt: number | undefined;
      const giveUp = (stoodAt: number) => {
        gaveUpAt = stoodAt;
        setFailed(true);
      };
      const player = new HlsPreviewPlayer(video, giveUp, stream.hasMediaOffset);
      const preview = new BufferedPreview({
        video,
        player,
        context: () => getContext(),
        frameInterval: getFrameIntervalSeconds,
        onFlags: (change) => setFlags((former) => ({ ...former, ...change })),
      });
      signal.addEventListener("abort", () => {
        preview.dispose();
        player.dispose();
      });
      // The outage that it has given up for may be over.
      const stopHearing = onMissedEvents(async () => {
        if (gaveUpAt === undefined) return;
        const start = gaveUpAt;
        gaveUpAt = undefined;
        if ((await player.recreateHls(start)) && !signal.aborted) setFailed(false);
      });
      signal.addEventListener("abort", stopHearing);
      player.load(stream.url, stream.mode);
      setShown({ stream, preview });
    }
    open(video, stream).catch((error: unknown) => {
      console.error("[VideoPreview] The player could not be loaded:", error);
      if (!signal.aborted) setFailed(true);
    });
    return () => {
      lifetime.abort();
      setFlags(IDLE);
      setFailed(false);
    };
  }, [videoRef, stream, getFrameIntervalSeconds]);

  return { preview, flags, hasFailed };
}

/**
 * A new file starts without a position, unless a mode switch has brought it along. That switch stays open until
 * the preview has moved there; here it is closed when the preview never will.
 */
function usePositionHandover(assetId: string | undefined, cannotLoad: boolean): void {
  const isHandedOver = useRef(false);
  useEffect(() => {
    if (!assetId) return;
    isHandedOver.current = isModeSwitchInProgress();
    if (!isHandedOver.current) return streamingStoreActions.setPlaybackState(null);
    // A selection that follows holds the flag for itself, and clears it when the engine has answered.
    return sharedStore.sub(selectedSourceAtom, () => {
      if (isHandedOver.current) setModeSwitchInProgress(false);
      isHandedOver.current = false;
    });
  }, [assetId]);
  useEffect(() => {
    if (assetId && cannotLoad && isHandedOver.current) setModeSwitchInProgress(false);
  }, [assetId, cannotLoad]);
}

function overlayOf(flags: PreviewFlags): PreviewOverlayState {
  const { hasPlayableContent, isBuffering, isSeekTransitioning, isSeekDeferred } = flags;
  if (!hasPlayableContent) return { kind: "buffering" };
  if (isSeekDeferred) return { kind: "stalled", text: "Buffering, please wait…" };
  return isBuffering || isSeekTransitioning ? { kind: "stalled" } : NO_OVERLAY;
}

function transportOf(
  preview: BufferedPreview,
  flags: PreviewFlags,
  totalDuration?: number,
): PreviewTransport {
  return {
    duration: flags.vodDuration ?? totalDuration,
    togglePlay() {
      trackPreviewAction(preview.isPlaying ? "pause" : "play", "desktop", { mediaTime: preview.displayTime });
      if (preview.isPlaying) preview.pause();
      else preview.setPlaying(true);
    },
    seek(time) {
      trackPreviewAction("seek", "desktop", { mediaTime: preview.displayTime, seekTarget: time });
      preview.seek(time);
    },
    stepBackward: () => preview.pause(-1),
    stepForward: () => preview.pause(1),
    toggleLoop: () => preview.setLoop(!preview.video.loop),
  };
}

function ProtectedPreview() {
  return (
    <div className="absolute inset-0 grid place-items-center px-6 text-center text-body-sm text-ink-muted">
      {NO_PROTECTED_PREVIEW_TEXT}
      <DrmBadge size="full" className="absolute top-2 left-2" />
    </div>
  );
}
