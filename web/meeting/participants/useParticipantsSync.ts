import { useCallback, useEffect, useRef, useState } from "react";
import { meetingApi } from "../../api/meetingApi";
import { hostCapabilities } from "../../platform/platform";
import { participantEvents } from "../../realtime/events/participants";
import { onEvents } from "../../realtime/onEvents";
import { useParticipantsMessages } from "../../realtime/useParticipantsMessages";
import { hostMeetingUserAtom } from "../../stores/hostMeetingUser";
import { useAtomValue } from "../../stores/sharedStore";
import { showPermissionUpdate } from "../../streaming/store/streamNotices";
import { ParticipantType, participantsPanelOpenAtom } from "./participantsState";
import { createParticipantsSync } from "./participantsSync";
import { stopPresenting } from "./stopPresenting";
import { useParticipantsFetch } from "./useParticipantsFetch";

const RELOAD_DELAY_MS = 300;

/** Keeps the list of people and the own rights current. Mounted once, by the meeting's room. */
export function useParticipantsSync(meetingId: string) {
  const { socket, isConnected, on, off } = useParticipantsMessages(meetingId);
  const { getParticipants } = useParticipantsFetch(meetingId);
  const [isAdminPromotedDialogOpen, setIsOpen] = useState(false);
  const isPanelOpen = useAtomValue(participantsPanelOpenAtom);
  // A client that identifies its participants reports their ids late, and the list depends on them.
  const knowsHost = useAtomValue(hostMeetingUserAtom)?.id !== undefined;
  const mayLoad = useRef(false);
  mayLoad.current = !hostCapabilities().identifiesParticipants || knowsHost;
  const isLoaded = useRef(false);
  const wasDisconnected = useRef(true);

  const [sync] = useState(() =>
    createParticipantsSync({
      getParticipants,
      readOwnPermissions: () => meetingApi.getPermissionsMe(meetingId),
      notify: showPermissionUpdate,
      onPromoted: () => setIsOpen(true),
      stopPresenting: () =>
        void stopPresenting("[useParticipantsSync] Failed to stop streaming after permission revoke:"),
    }),
  );
  useEffect(() => sync.close, [sync]);
  useEffect(() => {
    if (!isPanelOpen) sync.cancelRefetch();
  }, [isPanelOpen, sync]);

  useEffect(() => {
    if (!isConnected) return;
    return onEvents({ on, off }, participantEvents.toPage, {
      "meeting-joined": () => {
        if (isLoaded.current || !mayLoad.current) return;
        isLoaded.current = true;
        void getParticipants({ pType: ParticipantType.ALL });
      },
      "participants-batch": sync.takeBatch,
      "permissions-update": sync.takePermissions,
    });
  }, [isConnected, on, off, sync, getParticipants]);

  useEffect(() => {
    let reload: ReturnType<typeof setTimeout> | undefined;
    const catchUp = () => {
      if (document.visibilityState !== "visible" || !socket?.connected || !wasDisconnected.current) return;
      wasDisconnected.current = false;
      clearTimeout(reload);
      reload = setTimeout(() => void getParticipants({ pType: ParticipantType.ALL }), RELOAD_DELAY_MS);
    };
    if (!isConnected) wasDisconnected.current = true;
    // Joins and leaves missed meanwhile are not replayed. The first list comes with "meeting-joined".
    else if (isLoaded.current) catchUp();
    document.addEventListener("visibilitychange", catchUp);
    return () => {
      document.removeEventListener("visibilitychange", catchUp);
      clearTimeout(reload);
    };
  }, [socket, isConnected, getParticipants]);

  return {
    isAdminPromotedDialogOpen,
    dismissAdminPromotedDialog: useCallback(() => setIsOpen(false), []),
  };
}
