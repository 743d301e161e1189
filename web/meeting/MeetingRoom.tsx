import { meetingDamAssetIdAtom, publisherRoomIdAtom } from "../stores/activityState";
import { sharedStore, useAtomValue } from "../stores/sharedStore";
import { usePublisherReadyFailedHandler } from "../streaming/seat/publisherReadyFailed";
import { LoadingView } from "../ui/LoadingView";
import { RenderLater } from "../ui/RenderLater";
import { useInternetStatus } from "../ui/useInternetStatus";
import { useNetworkQuality } from "./live/stats/useNetworkQuality";
import { useParticipantsSync } from "./participants/useParticipantsSync";
import { AdminPromotedDialog } from "./session/AdminPromotedDialog";
import { ConnectionErrorScreen } from "./session/ConnectionErrorScreen";
import { GuestWelcomeDialog } from "./session/GuestWelcomeDialog";
import { useMeetingIdentity } from "./session/useMeetingIdentity";
import { useMeetingRoomLogout } from "./session/useMeetingRoomLogout";
import { MainVideo } from "./stage/MainVideo";
import { WebrtcPlaybackStateListener } from "./streams/playbackStateListener";
import { MeetingRoomToolbar } from "./toolbar/MeetingRoomToolbar";
import { useResetViewerVolume } from "./toolbar/useResetViewerVolume";
import { useMeetingRoomConnections } from "./useMeetingRoomConnections";

const stopPresenting = async () => {
  const { streaming } = await import("../streaming/streaming");
  await streaming.stopStreaming("seat-released");
};

export function MeetingRoom({ meetingId }: { meetingId: string }) {
  const { isGuest, userName } = useMeetingIdentity();
  useResetViewerVolume();
  const room = useMeetingRoomConnections(meetingId, userName);
  const { activeLiveClient: activeClient, activeStream, cleanupAllClients, connectAgain } = room;
  useNetworkQuality(activeClient);
  useInternetStatus({ onOffline: room.cleanupWebRTCClients, onReconnect: connectAgain });
  const { isAdminPromotedDialogOpen, dismissAdminPromotedDialog } = useParticipantsSync(meetingId);
  const { handleLogout, isLoggingOut } = useMeetingRoomLogout(cleanupAllClients);
  usePublisherReadyFailedHandler({
    enabled: useAtomValue(meetingDamAssetIdAtom) !== null,
    getOwnRoomId: () => sharedStore.get(publisherRoomIdAtom),
    onCancel: stopPresenting,
  });

  if (room.isLoading || isLoggingOut) return <LoadingView />;
  if (room.error) return <ConnectionErrorScreen />;
  return (
    <main className="relative h-dvh overflow-hidden bg-stage">
      <WebrtcPlaybackStateListener meetingId={meetingId} />
      <MainVideo
        meetingId={meetingId}
        client={activeClient}
        activeStream={activeStream}
        watermark={room.watermark}
      />
      <RenderLater>
        <MeetingRoomToolbar
          meetingId={meetingId}
          showVolume={activeClient !== null}
          onLogout={handleLogout}
        />
      </RenderLater>
      {isAdminPromotedDialogOpen && <AdminPromotedDialog onDismiss={dismissAdminPromotedDialog} />}
      {isGuest && <GuestWelcomeDialog meetingId={meetingId} />}
    </main>
  );
}
