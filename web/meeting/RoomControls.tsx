import type { ComponentProps } from "react";
import { usePendingWorkspaceSetup } from "../account/usePendingWorkspaceSetup";
import { meetingPermissionsAtom } from "../stores/meetingRoomState";
import { useAtomValue } from "../stores/sharedStore";
import { DialogManager } from "../ui/DialogManager";
import { onDemand, useOnDemand } from "../ui/onDemand";
import { PlaybackGrantedDialog } from "./controlRequests/PlaybackGrantedDialog";
import { AdminPromotedDialog } from "./session/AdminPromotedDialog";
import { GuestWelcomeDialog } from "./session/GuestWelcomeDialog";
import { useMeetingRole } from "./session/meetingRole";
import { useMeetingIdentity } from "./session/useMeetingIdentity";
import { usePresenterPanelAccess } from "./session/usePresenterPanelAccess";
import { usePlaybackControlVisibility } from "./stage/playbackClientKind";
import { useSelectActiveStream } from "./strip/useSelectActiveStream";
import { MeetingRoomToolbar } from "./toolbar/MeetingRoomToolbar";
import { PlaybackActivityFeed } from "./toolbar/PlaybackActivityFeed";
import type { MeetingRoomConnections } from "./useMeetingRoomConnections";

const loadStrip = () => import("./strip/ThumbnailStrip");
const PendingWorkspaceSetupDialog = onDemand(() => import("../workspace/setup/PendingWorkspaceSetupDialog"));

interface RoomControlsProps extends Omit<ComponentProps<typeof MeetingRoomToolbar>, "activeClient"> {
  room: MeetingRoomConnections;
  forceShowOverlay: () => void;
  /** Null unless this participant has just become an admin. */
  dismissAdminPromotion: (() => void) | null;
}

/** What lies over the stage. Loaded once the first picture is there, or takes too long to wait for. */
export function RoomControls({
  room,
  forceShowOverlay,
  dismissAdminPromotion,
  ...toolbar
}: RoomControlsProps) {
  const { meetingId, showOverlay, drawing } = toolbar;
  const { streams, activeClient, activeStream } = room;
  const selectStream = useSelectActiveStream(meetingId, forceShowOverlay);
  const hasStrip = useAtomValue(meetingPermissionsAtom).canPinStream && streams.length > 0;
  const ThumbnailStrip = useOnDemand(loadStrip, hasStrip).loaded?.ThumbnailStrip;
  const { dismiss, ...setup } = usePendingWorkspaceSetup(usePresenterPanelAccess().canShowPanel);
  return (
    <>
      {ThumbnailStrip && hasStrip && !drawing.isDrawing && (
        <ThumbnailStrip
          clients={room.clients}
          streams={streams}
          watermarks={room.watermarks}
          showOverlay={showOverlay}
          onSelect={selectStream}
        />
      )}
      <MeetingRoomToolbar {...toolbar} activeClient={activeClient} />
      <PlaybackActivityFeed
        showOverlay={showOverlay}
        showPlaybackBar={usePlaybackControlVisibility(activeClient).showSeekBar}
        isAdmin={useMeetingRole().role === "admin"}
      />
      {dismissAdminPromotion && <AdminPromotedDialog onDismiss={dismissAdminPromotion} />}
      <PlaybackGrantedDialog activeRoomId={activeStream?.roomId} />
      {setup.open && <PendingWorkspaceSetupDialog {...setup} onDismiss={dismiss} />}
      {useMeetingIdentity().isGuest && <GuestWelcomeDialog meetingId={meetingId} />}
      <DialogManager />
    </>
  );
}
