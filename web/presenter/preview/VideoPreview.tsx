import { type ComponentProps, type ReactNode, useRef } from "react";
import { captureHasAudioAtom } from "../../publishing/whip/screenshareState";
import { CaptureSound } from "../../sources/controls/CaptureSound";
import { PreviewWatermark } from "../../sources/controls/PreviewWatermark";
import { VideoController } from "../../sources/controls/VideoController";
import { isStreamingLoadingAtom } from "../../stores/activityState";
import { isPresentationShownAtom, shownSourceAtom } from "../../stores/presentation";
import { pipelineOf, type SelectedPipeline, sourceKey } from "../../stores/selectedSource";
import { useAtomValue } from "../../stores/sharedStore";
import { isCaptureSourceType, SourceType } from "../../stores/vocabulary";
import { playbackStateAtom, previewEnabledAtomRead } from "../../streaming/store/streamingState";
import { mergeClassNames } from "../../ui/mergeClassNames";
import { useBufferedPreview } from "./buffered/useBufferedPreview";
import { useEnginePreview } from "./engine/useEnginePreview";
import { useEngineReadiness } from "./engineReadiness";
import { EmptyPreview, PreviewFrame } from "./PreviewFrame";
import { PreviewOverlay } from "./PreviewOverlay";
import { previewOverlayState } from "./previewRules";
import type { PreviewSource, PreviewTransport } from "./previewSource";
import { SceneControlBar } from "./SceneControlBar";
import { usePreviewVolume } from "./usePreviewVolume";
import { useScenePreview } from "./useScenePreview";
import { useScreensharePreview } from "./useScreensharePreview";

interface VideoPreviewProps {
  isOverlayHidden?: boolean;
  onFileDrop(files: File[]): void;
}

/** What has no time to play has no playbar. The presenter turns it here, also while it is live. */
const IS_TURNED: Record<SelectedPipeline, boolean> = {
  engine: false,
  buffered: false,
  screenshare: false,
  scene: true,
};

/** What the presenter is about to show, with the playbar under it. */
export function VideoPreview({ isOverlayHidden = false, onFileDrop }: VideoPreviewProps) {
  const videoRef = useRef<HTMLVideoElement>(null);
  const engine = useEngineReadiness();
  const isLive = useAtomValue(isPresentationShownAtom);
  const isLoading = useAtomValue(isStreamingLoadingAtom);
  const shown = useAtomValue(shownSourceAtom);
  const isTurned = shown !== null && IS_TURNED[pipelineOf(shown)];
  const isOn = (useAtomValue(previewEnabledAtomRead) && !isLive) || isTurned;
  // The computer plays a window's sound already. A second time it would be an echo, also for the call.
  const isCaptured = isCaptureSourceType(shown?.type);
  const volume = usePreviewVolume({ videoRef, previewEnabled: isOn && !isCaptured });
  const volumeControls = {
    isMuted: volume.effectiveMuted,
    volume: volume.effectiveMuted ? 0 : volume.volume,
    onMuteToggle: volume.handleMuteToggle,
    onVolumeChange: volume.handleVolumeChange,
    onVolumeChangeEnd: volume.handleVolumeChangeEnd,
  };

  const previews: Record<SelectedPipeline, PreviewSource | null> = {
    buffered: useBufferedPreview(videoRef),
    screenshare: useScreensharePreview(videoRef),
    scene: useScenePreview(),
    engine: useEnginePreview(videoRef, isOn),
  };
  const source = Object.values(previews).find(Boolean);

  const hasCaptureSound = useAtomValue(captureHasAudioAtom);
  let volumeSlot: ReactNode;
  if (shown?.type === SourceType.Screenshare) volumeSlot = <CaptureSound hasSound={hasCaptureSound} />;
  // A crossed loudspeaker would seem to stand for what viewers hear.
  else if (isLive && !isCaptured) volumeSlot = null;

  return (
    <div>
      <PreviewFrame isLive={isLive} onFileDrop={onFileDrop}>
        {/* biome-ignore lint/a11y/useMediaCaption: a preview has none */}
        <video
          ref={videoRef}
          aria-label="Preview"
          autoPlay={source?.isAutoplaying}
          playsInline
          onLoadedMetadata={volume.updateVideoAudioState}
          className={mergeClassNames(
            "pointer-events-none absolute inset-0 size-full object-contain",
            !(isOn && source?.hasVideo) && "invisible",
          )}
        />
        {!source && <EmptyPreview />}
        {source &&
          (source.replacement ?? (
            <>
              {!isOverlayHidden && (
                <PreviewOverlay state={previewOverlayState(source.overlay, { isLive, isLoading, engine })} />
              )}
              <PreviewWatermark videoRef={videoRef} />
            </>
          ))}
      </PreviewFrame>
      {isTurned ? (
        <SceneControlBar className="mt-1.5 mb-2" {...source?.sceneControls} {...volumeControls} />
      ) : (
        <Playbar
          // Otherwise its thumb could go on waiting for a position that was sought in the last film.
          key={sourceKey(shown)}
          className="mt-1.5 mb-2"
          transport={source?.transport}
          sourceType={shown?.type}
          previewEnabled={isOn}
          disabled={isLive || source?.isDisabled}
          volumeSlot={volumeSlot}
          {...volumeControls}
        />
      )}
    </div>
  );
}

/** The only part of the panel that follows the position. */
function Playbar({
  transport,
  ...rest
}: { transport?: PreviewTransport } & ComponentProps<typeof VideoController>) {
  const playback = useAtomValue(playbackStateAtom);
  const { isPlaying, currentTime, isLooping, duration } = (transport && playback) ?? {};
  return (
    <VideoController
      {...rest}
      isPlaying={isPlaying}
      currentTime={currentTime}
      isLooping={isLooping}
      duration={transport?.duration ?? duration}
      onPlayPause={transport?.togglePlay}
      onSeek={transport?.seek}
      onPrevious={transport?.stepBackward}
      onNext={transport?.stepForward}
      onLoopToggle={transport?.toggleLoop}
    />
  );
}
