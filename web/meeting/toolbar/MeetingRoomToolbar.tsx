import { Users } from "lucide-react";
import { useState } from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { useAtomValue } from "../../stores/sharedStore";
import { mergeClassNames } from "../../ui/mergeClassNames";
import { ParticipantsPanel } from "../participants/panel/ParticipantsPanel";
import { awaitingTotalAtom, viewerTotalAtom } from "../participants/participantsState";
import { useMeetingRole } from "../session/meetingRole";
import { ToolbarButton } from "./ToolbarButton";
import { UserDropdown } from "./UserDropdown";
import { useOverlayAutoHide } from "./useOverlayAutoHide";
import { ViewerLine } from "./ViewerLine";
import { VolumeControl } from "./VolumeControl";

const GROUP = "flex rounded-lg bg-neutral-1";

interface MeetingRoomToolbarProps {
  meetingId: string;
  /** Something with audio is on the stage. */
  showVolume: boolean;
  onLogout: () => void;
}

/** Overlays the bottom of the stage, and hides while the page is idle. */
export function MeetingRoomToolbar({ meetingId, showVolume, onLogout }: MeetingRoomToolbarProps) {
  const isAdmin = useMeetingRole().role === "admin";
  const participantCount = useParticipantCount();
  const [isPanelOpen, setPanelOpen] = useState(false);
  const [isMenuOpen, setMenuOpen] = useState(false);
  const isShown = useOverlayAutoHide(isPanelOpen || isMenuOpen);

  const changePanel = (isOpen: boolean) => {
    mixpanelService.track(
      isOpen
        ? MixpanelEvent.MeetingRoomOpenParticipantsSidebar
        : MixpanelEvent.MeetingRoomCloseParticipantsSidebar,
    );
    setPanelOpen(isOpen);
  };

  return (
    <section
      aria-label="Meeting controls"
      data-theme="dark"
      className={mergeClassNames(
        "absolute inset-x-6 bottom-6 z-30 flex justify-end gap-2 transition-[opacity,translate] duration-slow",
        !isShown && "pointer-events-none translate-y-6 opacity-0",
      )}
    >
      <ViewerLine isAdmin={isAdmin} />
      {showVolume && (
        <div className={GROUP}>
          <VolumeControl />
        </div>
      )}
      <div className={GROUP}>
        <ParticipantsPanel
          open={isPanelOpen}
          onOpenChange={changePanel}
          meetingId={meetingId}
          isAdmin={isAdmin}
          rightButtonCount={1}
        >
          <ToolbarButton
            title="View participants"
            aria-label={participantCount ? `View participants, ${participantCount}` : "View participants"}
          >
            <Users size={20} strokeWidth={1.75} />
            {participantCount || null}
          </ToolbarButton>
        </ParticipantsPanel>
        <UserDropdown
          meetingId={meetingId}
          isAdmin={isAdmin}
          onLogout={onLogout}
          onOpenChange={setMenuOpen}
        />
      </div>
    </section>
  );
}

function useParticipantCount(): number {
  const viewers = useAtomValue(viewerTotalAtom);
  const awaiting = useAtomValue(awaitingTotalAtom);
  return viewers > 0 ? viewers + awaiting : 0;
}
