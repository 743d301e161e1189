import { type ReactNode, useEffect, useState } from "react";
import { userAtom } from "../../../stores/identityState";
import { sharedStore, useAtomValue } from "../../../stores/sharedStore";
import { Popover, PopoverContent, PopoverTrigger } from "../../../ui/Popover";
import { ParticipantType, participantsPanelOpenAtom } from "../participantsState";
import { useParticipantsFetch } from "../useParticipantsFetch";
import { GlobalPermissionsModal } from "./GlobalPermissionsModal";
import { PanelHeader } from "./PanelHeader";
import { ParticipantsList } from "./ParticipantsList";
import type { DecidePlaybackRequest } from "./PlaybackRequestsSection";
import { useParticipantSearch } from "./useParticipantSearch";
import { useInviteAllParticipants } from "./zoomInvitations";

const TOOLBAR_BUTTON_PX = 60;

interface PanelProps {
  meetingId: string;
  isAdmin: boolean;
  onDecidePlaybackRequest: DecidePlaybackRequest;
}

interface ParticipantsPanelProps extends PanelProps {
  open: boolean;
  onOpenChange: (isOpen: boolean) => void;
  /** Toolbar buttons right of the one that opens it; the panel lines up with the last of them. */
  rightButtonCount: number;
  /** The button that opens it. */
  children: ReactNode;
}

export function ParticipantsPanel({
  open,
  onOpenChange,
  rightButtonCount,
  children,
  ...panel
}: ParticipantsPanelProps) {
  return (
    <Popover open={open} onOpenChange={onOpenChange}>
      <PopoverTrigger asChild>{children}</PopoverTrigger>
      <PopoverContent
        side="top"
        align="end"
        alignOffset={-TOOLBAR_BUTTON_PX * rightButtonCount}
        // Clear of the seek bar.
        sideOffset={30}
        onOpenAutoFocus={(event) => {
          // The keyboard would reach it only at the end of the page.
          if (!document.activeElement?.matches(":focus-visible")) event.preventDefault();
        }}
        className="flex h-[calc(100dvh-120px)] w-[min(360px,calc(100vw-16px))] flex-col p-0"
      >
        <PanelContent {...panel} />
      </PopoverContent>
    </Popover>
  );
}

function PanelContent({ meetingId, isAdmin, onDecidePlaybackRequest }: PanelProps) {
  const { getParticipants, getParticipantsBySearch, getMoreParticipants, isLoading } =
    useParticipantsFetch(meetingId);
  const { search, isWaiting, type, clear } = useParticipantSearch(meetingId, getParticipantsBySearch);
  const [isInPermissions, setInPermissions] = useState(false);

  useEffect(() => {
    sharedStore.set(participantsPanelOpenAtom, true);
    void getParticipants({ pType: ParticipantType.ALL });
    return () => {
      sharedStore.set(participantsPanelOpenAtom, false);
      clear();
    };
  }, [getParticipants, clear]);
  const { isZoomPlugin, handleInviteAll } = useInviteAllParticipants();
  const isSignedIn = useAtomValue(userAtom) !== null;

  return (
    <>
      <PanelHeader
        search={search}
        isSearching={isLoading || isWaiting}
        onSearch={type}
        onClearSearch={clear}
        onInviteAll={isZoomPlugin && isAdmin && isSignedIn ? handleInviteAll : undefined}
        onOpenPermissions={isAdmin ? () => setInPermissions(true) : undefined}
      />
      <ParticipantsList
        meetingId={meetingId}
        isAdmin={isAdmin}
        search={search}
        isLoading={isLoading || isWaiting}
        onDecidePlaybackRequest={onDecidePlaybackRequest}
        onLoadMore={(kind) => void getMoreParticipants(kind, search)}
      />
      {isAdmin && (
        <GlobalPermissionsModal open={isInPermissions} onOpenChange={setInPermissions} roomId={meetingId} />
      )}
    </>
  );
}
