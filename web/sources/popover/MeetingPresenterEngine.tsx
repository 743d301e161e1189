import { useEffect, useMemo } from "react";
import { useParams } from "react-router";
import { leaveLostWorkspace } from "../../account/leaveLostWorkspace";
import { useUploadQueueProcessor } from "../../ingest/upload/queue/useUploadQueueProcessor";
import { createSegmenterPlayer } from "../../playback/publisher/segmenterPlayer";
import { usePublisherPlaybackSync } from "../../playback/publisher/usePublisherPlaybackSync";
import { getPlaybackRecordChannel } from "../../playback/sync/playbackRecordChannel";
import { useBufferPreferencesSync } from "../../policy/useBufferPreferencesSync";
import { useLockModesWhileLive } from "../../policy/useLockModesWhileLive";
import { webPublisherAtom } from "../../publishing/realTime/webPublisherController";
import { useCurrentSocket } from "../../realtime/useCurrentSocket";
import { meetingDamAssetIdAtom, publisherRoomIdAtom } from "../../stores/activityState";
import { graphicsAccelerationPromptAtom } from "../../stores/consoleState";
import { meetingPermissionsAtom, watchBlockAtom } from "../../stores/meetingRoomState";
import { isPresentationUnderWayAtom } from "../../stores/presentation";
import { useProgressiveSeek } from "../../stores/progressiveSeek";
import { useAtom, useAtomValue } from "../../stores/sharedStore";
import { warnOfSeveralMeetings } from "../../streaming/store/meetingsShownIn";
import { streaming } from "../../streaming/streaming";
import { GraphicsAccelerationDialog } from "../../ui/GraphicsAccelerationDialog";
import { useCloudFileEvents } from "../cloud/preparation/useCloudFileEvents";
import { usePreparedLocalFilesSeed } from "../files/usePreparedLocalFilesSeed";
import { readyCaptureAtom } from "../presenting/presenting";
import { useDetachedWindow } from "../screenshare/useDetachedWindow";
import { useDrmModeGuard } from "../security/useDrmModeGuard";
import { useWebPublisher } from "./useWebPublisher";

/**
 * The invisible part of presenting from the meeting's page. It stays while the page does, whatever the page shows:
 * a presentation must not end with the panel that it was started in.
 */
export function MeetingPresenterEngine() {
  // Before the panel opens: a quick click must not go out in the wrong delivery mode.
  useBufferPreferencesSync();
  useUploadQueueProcessor();
  usePreparedLocalFilesSeed();
  useCloudFileEvents();
  useWebPublisher();
  useDrmModeGuard();
  useDetachedWindow(useParams().id);
  // What waits for Start was chosen for the mode of that moment, and goes live with it.
  const isPreviewed = useAtomValue(webPublisherAtom).lifecycle.status === "preview";
  useLockModesWhileLive(useAtomValue(isPresentationUnderWayAtom) || isPreviewed);
  useBlockedRoomSegmenterSync();
  useCaptureOnlyWithPermission();
  useEffect(warnOfSeveralMeetings, []);
  useEffect(leaveLostWorkspace, []);
  const [isAccelerationMissing, setAccelerationMissing] = useAtom(graphicsAccelerationPromptAtom);
  return <GraphicsAccelerationDialog open={isAccelerationMissing} onOpenChange={setAccelerationMissing} />;
}

/** Who may no longer present has no panel in which to end a capture that still waits for Start. */
function useCaptureOnlyWithPermission(): void {
  const { canPresent } = useAtomValue(meetingPermissionsAtom);
  const capture = useAtomValue(readyCaptureAtom);
  useEffect(() => {
    if (!canPresent && capture) void streaming.release(capture.pipeline);
  }, [canPresent, capture]);
}

/** A device without hardware DRM has no player for its own room, and the upload must still follow the seeks. */
function useBlockedRoomSegmenterSync(): void {
  const socket = useCurrentSocket();
  const roomId = useAtomValue(publisherRoomIdAtom);
  const assetId = useAtomValue(meetingDamAssetIdAtom);
  const seek = useProgressiveSeek(assetId);
  const block = useAtomValue(watchBlockAtom);
  const isBlocked = block?.roomId === roomId && block?.reason === "hardware_drm_unsupported";
  const player = useMemo(
    () =>
      isBlocked && socket && roomId && seek
        ? createSegmenterPlayer({ channel: getPlaybackRecordChannel(socket), roomId, assetId }, seek)
        : null,
    [isBlocked, socket, roomId, assetId, seek],
  );
  usePublisherPlaybackSync({ roomId, socket, player });
}
