import { useCallback, useMemo, useState } from "react";
import { isIOS, isManagedMediaSourceOnly, isWebKitNotChrome } from "../../../platform/platform";
import { createFilePlayhead } from "../../../playback/controls/filePlayhead";
import { sourceKeyOf } from "../../../playback/player/sourceKey";
import type { DAMClient, DAMStreamData } from "../../../playback/sync/damClient";
import { damPlaybackStateAtom } from "../../../playback/sync/playbackState";
import { isStageUnreachableAtom } from "../../../stores/meetingRoomState";
import { useAtomValue } from "../../../stores/sharedStore";
import { DamType } from "../../../stores/vocabulary";
import { useOnDemand } from "../../../ui/onDemand";
import { SourceAnnotationMarkers } from "../../annotations/comments/SourceAnnotationMarkers";
import { useSourceAnnotations } from "../../annotations/comments/useSourceAnnotations";
import { loadPlayer } from "../../buffered/loadPlayer";
import { lacksPlaybackControlAtom } from "../../controlRequests/playbackRights";
import { streamListAtom } from "../../streams/streamsState";
import type { StageSource, StageSourceInput } from "../stageSource";
import { shouldShowStageBuffering } from "../stageState";
import { UnreachableScreen } from "../UnreachableScreen";
import { useIsOutdated } from "../useIsOutdated";
import { useStreamClient } from "../useStreamClient";
import { fileWatchedPicture } from "./fileWatchedPicture";
import { useFramesStalled } from "./useFramesStalled";

const SCREENSHARE_COVER_DELAY_MS = 2500;

/** The preview of a protected file plays without a key system, and must not leave the page either. */
const isProtectedFile = ({ drmConfig, drmProtected }: DAMStreamData) =>
  drmConfig !== undefined || drmProtected === true;

/** A buffered file or screenshare, which this page plays itself. */
export function useFileSource(input: StageSourceInput<DAMClient>): StageSource {
  const { videoRef, client, stream, isMuted, showOverlay } = input;
  const DAMVideoPlayer = useOnDemand(loadPlayer, true).loaded?.DAMVideoPlayer;

  const { stream: record } = useStreamClient(client);
  const { assetId, damType } = client?.getDAMStreamData() ?? {};
  const sourceKey = client && sourceKeyOf(client);
  const playerKey = client && sourceKey && `${client.id}::${sourceKey}`;
  const [shownKey, setShownKey] = useState<string | null>(null);
  const takePicture = useCallback(() => setShownKey(playerKey), [playerKey]);
  // Each new player starts without a picture, also back on a source that was shown before. The stage's overlays and
  // what protects the video then look for its element anew.
  if (shownKey !== null && shownKey !== playerKey) setShownKey(null);
  const hasPicture = playerKey !== null && shownKey === playerKey;
  const [hasFailed, setFailed] = useState(false);
  const [isTooSlow, setTooSlow] = useState(false);
  const [isObstructed, setObstructed] = useState(false);
  const { watermarks } = useAtomValue(streamListAtom);
  const { provider, annotations } = useSourceAnnotations(client?.roomId ?? null) ?? {};
  const lacksPlaybackControl = useAtomValue(lacksPlaybackControlAtom);
  const isUnreachable = useAtomValue(isStageUnreachableAtom);

  const published = useAtomValue(damPlaybackStateAtom);
  const state = client && published?.roomId === client.roomId ? published : null;
  // Any other picture ends without a connection. A loop goes round in the buffer.
  const staysOffline = state?.isPlaying === false || state?.isLooping === true;
  const isPerhapsOver = useIsOutdated() && staysOffline;
  const isIngesting = state?.ingestPending === true;
  const isBuffering = shouldShowStageBuffering({
    damBufferingReason: isIngesting ? "ingest" : null,
    damViewBuffering: state?.isBuffering,
    framesStalled: useFramesStalled({ client }),
  });
  // A wait that began with a seek counts as one until it ends.
  const [isSeeking, setSeeking] = useState(false);
  const seekingNow = isBuffering && (isSeeking || state?.isSeekLoading === true);
  if (seekingNow !== isSeeking) setSeeking(seekingNow);

  // Safari plays sound only on an element that the viewer has started, so it must outlive a change of file. On a Mac, a
  // protected file takes a new one all the same, which has no other file's keys.
  const isProtected = client?.getDAMStreamData().drmConfig !== undefined;
  const keepsElement = isIOS() || isManagedMediaSourceOnly() || (isWebKitNotChrome() && !isProtected);
  return {
    view: DAMVideoPlayer && client && record && (
      <DAMVideoPlayer
        key={keepsElement ? `${client.id}::mms-persist` : (playerKey ?? `${client.id}::no-manifest`)}
        videoRef={videoRef}
        client={client}
        isMuted={isMuted}
        onVideoHasData={takePicture}
        onPlaybackFailedChange={setFailed}
        onObstacleChange={setObstructed}
        onTooSlowChange={setTooSlow}
        showOverlay={showOverlay}
        canControlDAM={showOverlay}
        controllerReadOnly={lacksPlaybackControl}
        isMarked={watermarks[client.roomId] !== undefined}
        renderMarkers={({ duration, hidePreview }) =>
          provider &&
          annotations && (
            <SourceAnnotationMarkers
              streamId={client.roomId}
              provider={provider}
              annotations={annotations}
              duration={duration}
              onHover={hidePreview}
            />
          )
        }
      />
    ),
    notice: isUnreachable && <UnreachableScreen />,
    sourceKey,
    hasPicture,
    blockedBy: record !== null && isObstructed ? "other-browser" : undefined,
    hasFailed: isUnreachable || (record !== null && hasFailed),
    buffering: isBuffering ? { isSeeking, isIngesting, isTooSlow } : null,
    needsGesture: state?.needsGesture,
    coverDelayMs: damType === DamType.MEDIAMTX ? SCREENSHARE_COVER_DELAY_MS : 0,
    isPaused: state?.isPlaying === false,
    isPerhapsOver,
    annotatedFile: { assetId, isProtected: client !== null && isProtectedFile(client.getDAMStreamData()) },
    watched: client && record ? fileWatchedPicture(stream, client) : null,
    playhead: useMemo(
      () => (client ? createFilePlayhead(client, () => videoRef.current) : undefined),
      [client, videoRef],
    ),
  };
}
