import { useEffect, useRef, useState } from "react";
import { probeWebglWhenIdle } from "../platform/platform";
import { meetingDamAssetIdAtom, publisherRoomIdAtom } from "../stores/activityState";
import { meetingPermissionsAtom, ownPresentingRoomIdAtom, stageStateAtom } from "../stores/meetingRoomState";
import { atom, sharedStore, useAtomValue } from "../stores/sharedStore";
import { usePublisherReadyFailedHandler } from "../streaming/seat/publisherReadyFailed";
import { LoadingView } from "../ui/LoadingView";
import { RenderLater } from "../ui/RenderLater";
import { useInternetStatus } from "../ui/useInternetStatus";
import { useStartWait } from "../ui/useStartWait";
import { useDrawingControls } from "./annotations/useDrawingControls";
import { PlaybackGrantedDialog } from "./controlRequests/PlaybackGrantedDialog";
import { usePlaybackControlRequests } from "./controlRequests/usePlaybackControlRequests";
import { useNetworkQuality } from "./live/stats/useNetworkQuality";
import { useParticipantsSync } from "./participants/useParticipantsSync";
import { PlaybackActivityFeed } from "./playbackBar/PlaybackActivityFeed";
import { AdminPromotedDialog } from "./session/AdminPromotedDialog";
import { ConnectionErrorScreen } from "./session/ConnectionErrorScreen";
import { GuestWelcomeDialog } from "./session/GuestWelcomeDialog";
import { useMeetingRole } from "./session/meetingRole";
import { useMeetingIdentity } from "./session/useMeetingIdentity";
import { useMeetingRoomLogout } from "./session/useMeetingRoomLogout";
import { MainVideo, type MainVideoHandle } from "./stage/MainVideo";
import { useOnDemand } from "./stage/useOnDemand";
import { useWebrtcPlaybackStateListener } from "./streams/playbackStateListener";
import { useSelectActiveStream } from "./strip/useSelectActiveStream";
import { MeetingRoomToolbar, type RoomPanel } from "./toolbar/MeetingRoomToolbar";
import { useOverlayAutoHide } from "./toolbar/useOverlayAutoHide";
import { useResetViewerVolume } from "./toolbar/useResetViewerVolume";
import { useMeetingRoomConnections } from "./useMeetingRoomConnections";

const stopPresenting = async () => {
  const { streaming } = await import("../streaming/streaming");
  await streaming.stopStreaming("seat-released");
};

const isStageLoadingAtom = atom((get) => (get(stageStateAtom)?.state ?? "loading") === "loading");

const loadStrip = () => import("./strip/ThumbnailStrip");

export function MeetingRoom({ meetingId }: { meetingId: string }) {
  const { isGuest, userName } = useMeetingIdentity();
  useResetViewerVolume();
  useWebrtcPlaybackStateListener(meetingId);
  // A protected stream can't start without the result, and the page is idle until the list of streams comes.
  useEffect(probeWebglWhenIdle, []);
  const room = useMeetingRoomConnections(meetingId, userName);
  const { activeClient, activeStream, cleanupAllClients, connectAgain } = room;
  useNetworkQuality(activeClient);
  useInternetStatus({ onOffline: room.cleanupWebRTCClients, onReconnect: connectAgain });
  const { isAdminPromotedDialogOpen, dismissAdminPromotedDialog } = useParticipantsSync(meetingId);
  const { handleLogout, isLoggingOut } = useMeetingRoomLogout(cleanupAllClients);
  usePublisherReadyFailedHandler({
    enabled: useAtomValue(meetingDamAssetIdAtom) !== null,
    getOwnRoomId: () => sharedStore.get(publisherRoomIdAtom),
    onCancel: stopPresenting,
  });

  const videoPlayerRef = useRef<MainVideoHandle>(null);
  const [activePanel, setActivePanel] = useState<RoomPanel | null>(null);
  const [isMenuOpen, setMenuOpen] = useState(false);
  const showOverlay = useOverlayAutoHide(activePanel !== null || isMenuOpen);
  const isAdmin = useMeetingRole().role === "admin";
  const isOwnRoom = useAtomValue(ownPresentingRoomIdAtom) === activeStream?.roomId;
  const canAskForPlaybackControl = !isAdmin && !isOwnRoom;
  const { requestState, requestControl, decide } = usePlaybackControlRequests(
    meetingId,
    activeStream?.roomId,
  );
  const lacksPlaybackControl = canAskForPlaybackControl && requestState !== "granted";
  const drawing = useDrawingControls(meetingId);
  const selectStream = useSelectActiveStream(meetingId);
  const hasStrip = useAtomValue(meetingPermissionsAtom).canPinStream && room.streams.length > 0;
  const isStageLoading = useAtomValue(isStageLoadingAtom) && room.streams.length > 0;
  const hasStageStarted = useStartWait(!room.isLoading && !isStageLoading, !room.isLoading);
  const ThumbnailStrip = useOnDemand(loadStrip, hasStrip && hasStageStarted)?.ThumbnailStrip;

  if (room.isLoading || isLoggingOut) return <LoadingView />;
  if (room.error) return <ConnectionErrorScreen />;
  return (
    <main className="relative h-dvh overflow-hidden bg-stage">
      <MainVideo
        meetingId={meetingId}
        client={activeClient}
        activeStream={activeStream}
        watermark={room.watermark}
        showOverlay={showOverlay}
        isReadOnlyPlayback={lacksPlaybackControl}
        drawTool={drawing.isDrawing ? drawing.tool : null}
        strokeColor={drawing.color}
        ref={videoPlayerRef}
      />
      {hasStageStarted && (
        <RenderLater>
          {ThumbnailStrip && hasStrip && !drawing.isDrawing && (
            <ThumbnailStrip
              meetingId={meetingId}
              streams={room.streams}
              clients={room.clients}
              watermarks={room.watermarks}
              showOverlay={showOverlay}
              onSelect={selectStream}
            />
          )}
          <MeetingRoomToolbar
            meetingId={meetingId}
            showOverlay={showOverlay}
            activeClient={activeClient}
            videoPlayerRef={videoPlayerRef}
            lacksPlaybackControl={lacksPlaybackControl}
            canAskForPlaybackControl={canAskForPlaybackControl}
            playbackRequestState={requestState}
            onRequestPlaybackControl={isGuest ? undefined : requestControl}
            onDecidePlaybackRequest={decide}
            drawing={drawing}
            activePanel={activePanel}
            setActivePanel={setActivePanel}
            setMenuOpen={setMenuOpen}
            onLogout={handleLogout}
          />
          <PlaybackActivityFeed
            meetingId={meetingId}
            activeClient={activeClient}
            showOverlay={showOverlay}
            isAdmin={isAdmin}
          />
        </RenderLater>
      )}
      {isAdminPromotedDialogOpen && <AdminPromotedDialog onDismiss={dismissAdminPromotedDialog} />}
      <PlaybackGrantedDialog activeRoomId={activeStream?.roomId} />
      {isGuest && <GuestWelcomeDialog meetingId={meetingId} />}
    </main>
  );
}
