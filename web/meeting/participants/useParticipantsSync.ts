import { useCallback, useEffect, useRef, useState } from "react";
import { meetingApi } from "../../api/meetingApi";
import { hostCapabilities } from "../../platform/platform";
import { onMissedEvents } from "../../realtime/socket";
import { useParticipantsMessages } from "../../realtime/useParticipantsMessages";
import { hostMeetingUserAtom } from "../../stores/hostMeetingUser";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { openMeetingsAtom } from "../../streaming/store/openMeetings";
import { showPermissionUpdate } from "../../streaming/store/streamNotices";
import { useTrailingDebounce } from "../../ui/useTrailingDebounce";
import { ParticipantType, participantsPanelOpenAtom } from "./participantsState";
import { createParticipantsSync } from "./participantsSync";
import { stopPresenting } from "./stopPresenting";
import { useParticipantsFetch } from "./useParticipantsFetch";

/** A network that comes back is often lost again at once. */
const RELOAD_DELAY_MS = 300;

/** Keeps the list of people and the own rights current. Mounted once, by the meeting's room. */
export function useParticipantsSync(meetingId: string) {
  const { getParticipants } = useParticipantsFetch(meetingId);
  const [isAdminPromotedDialogOpen, setIsOpen] = useState(false);
  const isPanelOpen = useAtomValue(participantsPanelOpenAtom);
  // A client that identifies its participants reports their ids late, and the list depends on them.
  const knowsHost = useAtomValue(hostMeetingUserAtom)?.id !== undefined;
  const mayLoad = useRef(false);
  mayLoad.current = !hostCapabilities().identifiesParticipants || knowsHost;
  const isLoaded = useRef(false);

  const [sync] = useState(() =>
    createParticipantsSync({
      getParticipants,
      readOwnPermissions: () => meetingApi.getPermissionsMe(meetingId),
      notify: showPermissionUpdate,
      onPromoted: () => setIsOpen(true),
      stopPresenting() {
        const isSeenElsewhere = sharedStore
          .get(openMeetingsAtom)
          .some(({ id, mayPresent }) => id !== meetingId && mayPresent);
        if (isSeenElsewhere) return;
        void stopPresenting("[useParticipantsSync] Failed to stop streaming after permission revoke:");
      },
    }),
  );
  useEffect(() => sync.close, [sync]);
  useEffect(() => {
    if (!isPanelOpen) sync.cancelRefetch();
  }, [isPanelOpen, sync]);

  const { on, off } = useParticipantsMessages(meetingId);
  useEffect(() => {
    const loadFirst = () => {
      if (isLoaded.current || !mayLoad.current) return;
      isLoaded.current = true;
      void getParticipants({ pType: ParticipantType.ALL });
    };
    on("meeting-joined", loadFirst);
    on("participants-batch", sync.takeBatch);
    on("permissions-update", sync.takePermissions);
    return () => {
      off("meeting-joined", loadFirst);
      off("participants-batch", sync.takeBatch);
      off("permissions-update", sync.takePermissions);
    };
  }, [on, off, sync, getParticipants]);

  const reload = useTrailingDebounce(
    () => void getParticipants({ pType: ParticipantType.ALL }),
    RELOAD_DELAY_MS,
  );
  useEffect(
    () =>
      onMissedEvents((signal) => {
        // The first list comes with "meeting-joined".
        if (!isLoaded.current) return;
        if (document.visibilityState === "visible") reload();
        else document.addEventListener("visibilitychange", reload, { once: true, signal });
      }),
    [reload],
  );

  return {
    isAdminPromotedDialogOpen,
    dismissAdminPromotedDialog: useCallback(() => setIsOpen(false), []),
  };
}
