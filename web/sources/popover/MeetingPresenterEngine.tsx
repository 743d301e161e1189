import { useEffect } from "react";
import { useParams } from "react-router";
import { leaveLostWorkspace } from "../../account/leaveLostWorkspace";
import { useUploadQueueProcessor } from "../../ingest/upload/queue/useUploadQueueProcessor";
import { useBufferedFilmSync } from "../../playback/publisher/useBufferedFilmSync";
import { useBufferPreferencesSync } from "../../policy/useBufferPreferencesSync";
import { useLockModesWhileLive } from "../../policy/useLockModesWhileLive";
import { meetingDamAssetIdAtom } from "../../stores/activityState";
import { graphicsAccelerationPromptAtom } from "../../stores/consoleState";
import { meetingPermissionsAtom } from "../../stores/meetingRoomState";
import { isPresentationUnderWayAtom } from "../../stores/presentation";
import { useAtom, useAtomValue } from "../../stores/sharedStore";
import { useStreaming } from "../../streaming/useStreaming";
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
  usePreparedLocalFilesSeed();
  useCloudFileEvents();
  const publisher = useWebPublisher();
  useDrmModeGuard();
  useDetachedWindow(useParams().id);
  useBlockedRoomSegmenterSync();
  // What waits for Start was chosen for the mode of that moment, and goes live with it.
  useLockModesWhileLive(useAtomValue(isPresentationUnderWayAtom) || publisher.state === "preview");
  useCaptureOnlyWithPermission();
  useEffect(leaveLostWorkspace, []);
  const [isAccelerationMissing, setAccelerationMissing] = useAtom(graphicsAccelerationPromptAtom);
  return (
    <>
      <UploadQueueRunner />
      <GraphicsAccelerationDialog open={isAccelerationMissing} onOpenChange={setAccelerationMissing} />
    </>
  );
}

/** Renders with every segment of an upload. */
function UploadQueueRunner() {
  useUploadQueueProcessor();
  return null;
}

/** Who may no longer present has no panel in which to end a capture that still waits for Start. */
function useCaptureOnlyWithPermission(): void {
  const { canPresent } = useAtomValue(meetingPermissionsAtom);
  const capture = useAtomValue(readyCaptureAtom);
  const { release } = useStreaming();
  useEffect(() => {
    if (!canPresent && capture) void release(capture.pipeline);
  }, [canPresent, capture, release]);
}

/**
 * Acknowledges the records of the buffered film that this page presents, also where the device can't play it. The film's
 * upload follows its room by itself.
 */
function useBlockedRoomSegmenterSync(): void {
  useBufferedFilmSync(useAtomValue(meetingDamAssetIdAtom));
}
