import { useCallback, useMemo, useState } from "react";
import { meetingApi } from "../../api/meetingApi";
import { sharedStore } from "../../stores/sharedStore";
import {
  PARTICIPANTS_PAGE_SIZE,
  type ParticipantKind,
  ParticipantType,
  participantOffsetsAtom,
} from "./participantsState";
import { type ParticipantsRequest, writeParticipantsPage } from "./writeParticipantsPage";

/** Reads the meeting's people into the store, page by page. A request that fails changes nothing. */
export function useParticipantsFetch(meetingId: string | undefined) {
  const [running, setRunning] = useState(0);

  const getParticipants = useCallback(
    async (request: ParticipantsRequest) => {
      if (!meetingId) return;
      setRunning((count) => count + 1);
      try {
        const { pType, search, offset = 0, limit = PARTICIPANTS_PAGE_SIZE } = request;
        const requestedAt = performance.now();
        const page = await meetingApi.getParticipants(meetingId, { pType, search, offset, limit });
        writeParticipantsPage(page, request, requestedAt);
      } catch (error) {
        console.debug("[useParticipantsFetch] The list could not be read:", error);
      } finally {
        setRunning((count) => count - 1);
      }
    },
    [meetingId],
  );

  const more = useMemo(
    () => ({
      getParticipantsBySearch: (search: string) => getParticipants({ pType: ParticipantType.ALL, search }),
      getMoreParticipants: (pType: ParticipantKind, search: string) =>
        getParticipants({ pType, search, offset: sharedStore.get(participantOffsetsAtom)[pType] }),
    }),
    [getParticipants],
  );
  return { getParticipants, ...more, isLoading: running > 0 };
}
