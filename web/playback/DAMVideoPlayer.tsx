import { TriangleAlert } from "lucide-react";
import { type RefObject, useCallback, useEffect, useMemo, useRef, useState } from "react";
import { usePlaybackCookieRefresher } from "../api/usePlaybackCookieRefresher";
import { listen } from "../lib/listen";
import { captureRoomThumbnailLoop, removeRoomThumbnail } from "../overlays/previewThumbnail";
import {
  detectPlatform,
  getOperatingSystem,
  hasWebKitMediaKeys,
  hostCapabilities,
  isIOS,
  isSafari,
  isWebglUnavailable,
} from "../platform/platform";
import { DamType } from "../stores/vocabulary";
import { mergeClassNames } from "../ui/mergeClassNames";
import { RenderLater } from "../ui/RenderLater";
import { StageNotice } from "../ui/StageNotice";
import { useStartWait } from "../ui/useStartWait";
import { useScreenshareAudio } from "./audioBridge/useScreenshareAudio";
import { isSnapCoverArmed, useSnapCover } from "./controls/pause/snapCover";
import { useDamPlayerResume } from "./controls/pause/useDamPlayerResume";
import { DAMStreamController } from "./controls/seekBar/DAMStreamController";
import type { SeekBarProps } from "./controls/seekBar/SeekBar";
import { type PlayerRuntime, useDamLiveRuntime } from "./engine/useDamLiveRuntime";
import { useUploadCompleteHandler } from "./engine/useUploadCompleteHandler";
import { blocksProtectedPlayback, protectedScreenshareBanner } from "./player/drm/keySystems";
import { errorAdvice } from "./player/errorLadder";
import { DrmUnsupportedScreen } from "./protected/DrmUnsupportedScreen";
import { GraphicsAccelerationOff } from "./protected/GraphicsAccelerationOff";
import { meetingIdOfPage } from "./protected/meetingIdOfPage";
import { SafariMeetUnsupported } from "./protected/SafariMeetUnsupported";
import { INITIAL_PLAYER_STATE, StreamPlayer, type StreamPlayerState } from "./streamPlayer";
import { ReadyState } from "./sync/bufferedRanges";
import { type DAMClient, type DAMStreamData, useDAMClientValue, useDAMStreamData } from "./sync/damClient";
import { positionFromRecord } from "./sync/extrapolation";
import { useReceivedMediaReport } from "./useReceivedMediaReport";

const LAYER = "pointer-events-none absolute inset-0 size-full object-contain";
const FADE_IN = "transition-opacity duration-150 ease-in";

interface DAMVideoPlayerProps {
  /** Receives the video element, which the stage shares with its overlays and controls. */
  videoRef: RefObject<HTMLVideoElement | null>;
  client: DAMClient;
  isMuted: boolean;
  /** Shows the seek bar of a file, provided that the viewer may see one. */
  showOverlay?: boolean;
  /** Whether there may be a seek bar. Whether the viewer may use it is `controllerReadOnly`. */
  canControlDAM?: boolean;
  controllerDisabled?: boolean;
  controllerReadOnly?: boolean;
  renderMarkers?: SeekBarProps["renderMarkers"];
  isMarked?: boolean;
  onVideoHasData(): void;
  /** Told false when another source takes over the element. `damPlaybackStateAtom` tells of buffering itself. */
  onBufferingChange?(isBuffering: boolean): void;
  /** The viewer's connection can't keep up with the file. */
  onTooSlowChange?(isTooSlow: boolean): void;
  onPlaybackFailedChange?(hasFailed: boolean): void;
  /** This host can't show the protected video, and the player says what can. */
  onObstacleChange?(isThere: boolean): void;
}

/** Plays a buffered file or screenshare in step with its room, or says why it cannot. */
export function DAMVideoPlayer(props: DAMVideoPlayerProps) {
  const { videoRef, client, isMuted, showOverlay = false, canControlDAM = false } = props;
  const { onPlaybackFailedChange, onObstacleChange, onTooSlowChange } = props;
  const latest = useRef(props);
  latest.current = props;
  // The player reads the room's position from the runtime, which needs the player.
  const runtimeRef = useRef<PlayerRuntime>(null);
  const refreshMediaReportRef = useRef<(() => void) | null>(null);
  const [state, setState] = useState(INITIAL_PLAYER_STATE);
  const player = useMemo(
    () =>
      new StreamPlayer(client, {
        meetingId: meetingIdOfPage(),
        roomPlayhead: () => runtimeRef.current?.roomPlayhead() ?? positionFromRecord(null, client),
        ignoreElementEvents: () => runtimeRef.current?.ignoreElementEvents(),
        onChange: (change) => setState((held) => withChange(held, change)),
        onVideoHasData: () => latest.current.onVideoHasData(),
        onReceivedMediaChange: () => refreshMediaReportRef.current?.(),
        onSourceReplaced: () => latest.current.onBufferingChange?.(false),
      }),
    [client],
  );
  const { shown, error } = state;
  const hasStarted = useStartWait(shown || error !== null);

  const data = useDAMStreamData(client);
  const manifestUrl = useDAMClientValue(client, (current) => current.getStream()?.manifestUrl);
  const isProcessing = useDAMClientValue(client, (current) => current.getIsProcessing());
  const { assetId, mode } = data;
  const isProtected = data.drmConfig !== undefined;
  const obstacle = protectedPlaybackObstacle(data, state.drmKeySystemFailed);
  // In a meeting client the stream still loads, under the screen that explains why it can't be shown.
  const mayLoad = obstacle !== "graphics-off" && obstacle !== "desktop-app";

  // Before the path's effect, whose clean-up empties the element that this one reads.
  useEffect(() => () => player.dispose(), [player]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the protection decides the path too
  useEffect(() => {
    const video = videoRef.current;
    if (!video || !manifestUrl || !mode || isProcessing || !mayLoad) return;
    player.open(video, manifestUrl);
    return () => player.closePath();
  }, [player, videoRef, client, manifestUrl, assetId, mode, isProcessing, isProtected, mayLoad]);

  const hlsPortRef = useMemo(() => ({ current: player.port }), [player]);
  const { controller, ...runtime } = useDamLiveRuntime(
    videoRef,
    client,
    hlsPortRef,
    state.generation,
    { playerAssetId: () => player.assetId, isSnapCoverArmed },
    player.nativeHlsRef,
  );
  runtimeRef.current = runtime;

  const isMirrored = isIOS() && hostCapabilities().hidesVideoOnIOS;
  const mirrorCanvasRef = useRef<HTMLCanvasElement>(null);
  const snapCoverRef = useSnapCover(videoRef, !isMirrored);
  useDamPlayerResume({
    videoRef,
    client,
    port: player.port,
    mirrorCanvasRef,
    mirror: isMirrored,
    shown,
    roomPlayhead: runtime.roomPlayhead,
  });
  useScreenshareAudio(videoRef, client, player.port, manifestUrl, state.generation);
  const getRoomId = useCallback(() => client.roomId, [client]);
  useReceivedMediaReport(hlsPortRef, getRoomId, refreshMediaReportRef);
  usePlaybackCookieRefresher();
  useUploadCompleteHandler(client);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another file must not keep the former one's thumbnail
  useEffect(() => {
    removeRoomThumbnail(client.roomId);
    if (!isProtected) return captureRoomThumbnailLoop(client.roomId, videoRef);
  }, [client, videoRef, isProtected, assetId]);

  useEffect(() => {
    const video = videoRef.current;
    if (!error || !video) return;
    const check = () => {
      if (!video.paused && video.readyState >= ReadyState.CURRENT_DATA) player.noteRecovered();
    };
    return listen(video, { playing: check, timeupdate: check });
  }, [videoRef, player, error]);

  const isObstructed = obstacle !== undefined;
  useEffect(() => {
    if (!isObstructed) return;
    onObstacleChange?.(true);
    return () => onObstacleChange?.(false);
  }, [isObstructed, onObstacleChange]);
  const hasFailed = error !== null && !isObstructed;
  useEffect(() => {
    if (!hasFailed) return;
    onPlaybackFailedChange?.(true);
    return () => onPlaybackFailedChange?.(false);
  }, [hasFailed, onPlaybackFailedChange]);

  const { isTooSlow } = state;
  useEffect(() => {
    if (!isTooSlow) return;
    onTooSlowChange?.(true);
    return () => onTooSlowChange?.(false);
  }, [isTooSlow, onTooSlowChange]);

  // A protected video may be drawn on a hardware plane, which ignores opacity.
  const hiddenClass =
    isProtected && !(data.drmConfig?.fairplay && hasWebKitMediaKeys()) ? "hidden" : "opacity-0";
  return (
    <div className="relative size-full bg-black">
      <video
        ref={videoRef}
        aria-label="Presentation"
        playsInline
        muted={isMuted}
        className={
          isMirrored
            ? mergeClassNames(LAYER, "opacity-0")
            : mergeClassNames("size-full object-contain", shown ? FADE_IN : hiddenClass)
        }
      />
      {isMirrored ? (
        <canvas ref={mirrorCanvasRef} className={mergeClassNames(LAYER, shown ? FADE_IN : "opacity-0")} />
      ) : (
        <canvas ref={snapCoverRef} hidden className={LAYER} />
      )}
      {obstacle === "graphics-off" && <GraphicsAccelerationOff />}
      {(obstacle === "platform" || obstacle === "desktop-app") && <DrmUnsupportedScreen variant={obstacle} />}
      {hasFailed && (
        <StageNotice
          role="alert"
          icon={<TriangleAlert />}
          title={error}
          body={errorAdvice(error, state.errorCause)}
          action={{ label: "Retry", onClick: () => player.retry() }}
        />
      )}
      {state.frameBanner && <SafariMeetUnsupported />}
      {data.damType !== DamType.MEDIAMTX && hasStarted && (
        <RenderLater>
          <DAMStreamController
            videoRef={videoRef}
            client={client}
            controller={controller}
            disabled={props.controllerDisabled}
            readOnly={props.controllerReadOnly}
            isHidden={!showOverlay || !canControlDAM}
            renderMarkers={props.renderMarkers}
            isMarked={props.isMarked}
          />
        </RenderLater>
      )}
    </div>
  );
}

/** Returns the same state when nothing differs: some changes are reported with every fragment. */
function withChange(state: StreamPlayerState, change: Partial<StreamPlayerState>): StreamPlayerState {
  const next = { ...state, ...("error" in change && { errorCause: undefined }), ...change };
  return JSON.stringify(next) === JSON.stringify(state) ? state : next;
}

/** Returns what keeps this page from showing a protected stream. */
function protectedPlaybackObstacle({ drmConfig, damType }: DAMStreamData, drmKeySystemFailed: boolean) {
  if (!drmConfig) return undefined;
  const platform = detectPlatform();
  const isMobile = getOperatingSystem() === "Android" || isIOS();
  if (blocksProtectedPlayback({ platform, isSafariBrowser: isSafari(), isMobile, drmKeySystemFailed }))
    return "platform";
  const banner = damType === DamType.MEDIAMTX ? protectedScreenshareBanner() : undefined;
  return (
    banner ?? (hostCapabilities().hasBrowserSettings && isWebglUnavailable() ? "graphics-off" : undefined)
  );
}
