import { useCallback, useEffect, useRef, useState } from "react";
import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import { sharedStore, useAtomValue } from "../../../stores/sharedStore";
import { filteredPublishersAtom, filteredViewersAtom, participantSearchAtom } from "../participantsState";

const SEARCH_WAIT_MS = 500;

/** Filters what is loaded at once, and asks the service when the typing pauses. */
export function useParticipantSearch(meetingId: string, ask: (search: string) => Promise<void>) {
  const search = useAtomValue(participantSearchAtom);
  const [isWaiting, setWaiting] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);

  const type = useCallback(
    (text: string) => {
      sharedStore.set(participantSearchAtom, text);
      clearTimeout(timer.current);
      setWaiting(true);
      timer.current = setTimeout(() => {
        setWaiting(false);
        if (text) {
          const matching = [filteredPublishersAtom(text), filteredViewersAtom(text)];
          mixpanelService.track(MixpanelEvent.MeetingRoomSearchParticipant, {
            roomId: meetingId,
            searchQuery: text,
            resultsCount: matching.reduce((count, list) => count + sharedStore.get(list).length, 0),
          });
        }
        void ask(text);
      }, SEARCH_WAIT_MS);
    },
    [meetingId, ask],
  );

  const clear = useCallback(() => {
    clearTimeout(timer.current);
    setWaiting(false);
    if (!sharedStore.get(participantSearchAtom)) return;
    mixpanelService.track(MixpanelEvent.MeetingRoomClearSearchParticipant, { roomId: meetingId });
    sharedStore.set(participantSearchAtom, "");
    void ask("");
  }, [meetingId, ask]);

  return { search, isWaiting, type, clear };
}
