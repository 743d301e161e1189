import { type RefObject, useEffect, useRef } from "react";
import { VisibleWatermarkOverlay } from "../../overlays/watermark/VisibleWatermarkOverlay";
import { VideoController } from "../../sources/controls/VideoController";
import {
  isPublishingAtom,
  isScreensharingAtom,
  isStreamingLoadingAtom,
  streamingStatusAtom,
} from "../../stores/activityState";
import { useAtomValue } from "../../stores/sharedStore";
import { selectedSourceAtom } from "../../streaming/store/selectedSource";
import {
  hdrEnabledAtom,
  isSwitchingAtom,
  previewEnabledAtom,
  watermarkPositionAtom,
  watermarkSizeAtom,
  watermarkTextAtom,
} from "../../streaming/store/streamingState";
import { mergeClassNames } from "../../ui/mergeClassNames";
import { EmptyPreview, PreviewFrame } from "./PreviewFrame";
import { PreviewOverlay } from "./PreviewOverlay";
import { previewOverlayState, previewSourceKey } from "./previewRules";
import { useLoopbackPreview } from "./useLoopbackPreview";
import { usePreviewVolume } from "./usePreviewVolume";

interface VideoPreviewProps {
  /** The engine serves a preview: another one than this, when this one is down. */
  disabled?: boolean;
  hasSource: boolean;
  isOverlayHidden?: boolean;
  className?: string;
}

/** Also stands while the video is off, so that a change made live can be seen. */
function PreviewWatermark({ videoRef }: { videoRef: RefObject<HTMLVideoElement | null> }) {
  return (
    <VisibleWatermarkOverlay
      text={useAtomValue(watermarkTextAtom)}
      position={useAtomValue(watermarkPositionAtom)}
      size={useAtomValue(watermarkSizeAtom)}
      videoRef={videoRef}
      scaleToContentHeight
    />
  );
}

/** What the presenter is about to show, with the playbar under it. */
export function VideoPreview({
  disabled = false,
  hasSource,
  isOverlayHidden = false,
  className,
}: VideoPreviewProps) {
  const videoRef = useRef<HTMLVideoElement>(null);
  const source = useAtomValue(selectedSourceAtom);
  const { initialized: isEngineReady = false, publishers } = useAtomValue(streamingStatusAtom);
  const isPublishing = useAtomValue(isPublishingAtom);
  const isLive = useAtomValue(isScreensharingAtom) || isPublishing;
  const isSwitching = useAtomValue(isSwitchingAtom);
  const isLoading = useAtomValue(isStreamingLoadingAtom);
  const isHdr = useAtomValue(hdrEnabledAtom);
  const isOn = useAtomValue(previewEnabledAtom) && !isLive;

  const loopback = useLoopbackPreview({
    shouldConnect: isOn && isEngineReady && source !== null,
    isTaken: disabled,
    sourceKey: previewSourceKey(source, isHdr),
  });
  const volume = usePreviewVolume({ videoRef, previewEnabled: isOn });

  useEffect(() => {
    if (videoRef.current) videoRef.current.srcObject = loopback.stream;
  }, [loopback.stream]);

  const overlay = previewOverlayState({
    hasSource,
    isLive,
    isLoading,
    isEngineReady,
    isSourceSelected: source !== null,
    enginePreview: publishers?.local,
    loopback: { ...loopback, hasVideo: loopback.stream !== null },
  });

  return (
    <div className={className}>
      <PreviewFrame isLive={isLive}>
        {/* biome-ignore lint/a11y/useMediaCaption: a live capture has none */}
        <video
          ref={videoRef}
          aria-label="Preview"
          autoPlay
          playsInline
          className={mergeClassNames(
            "pointer-events-none absolute inset-0 size-full object-contain",
            !(hasSource && isOn && loopback.stream) && "invisible",
          )}
        />
        {hasSource ? (
          <>
            {!isOverlayHidden && <PreviewOverlay state={overlay} />}
            <PreviewWatermark videoRef={videoRef} />
          </>
        ) : (
          <EmptyPreview />
        )}
      </PreviewFrame>
      <VideoController
        className="mt-1.5 mb-2"
        sourceType={source?.type}
        previewEnabled={isOn}
        disabled={isLive || isSwitching || loopback.isBlocked}
        isMuted={volume.effectiveMuted}
        volume={volume.effectiveMuted ? 0 : volume.volume}
        onMuteToggle={volume.handleMuteToggle}
        onVolumeChange={volume.handleVolumeChange}
        onVolumeChangeEnd={volume.handleVolumeChangeEnd}
      />
    </div>
  );
}
