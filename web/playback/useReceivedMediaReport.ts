import { useEffect } from "react";
import { publisherMediaInfoAtom } from "../media/info/publisherMediaByRoom";
import {
  describeReceivedHlsMedia,
  describeReceivedMedia,
  type HlsLevelFacts,
} from "../media/info/receivedMedia";
import { activeRoomIdAtom, receivedMediaAtom } from "../stores/meetingRoomState";
import { sharedStore, useAtomValue } from "../stores/sharedStore";

const NO_CONVERSION = { ownConversionActive: false, ownConversionNeeded: false };

/** Publishes what the player receives while its room is on the stage; the presenter's description fills the gaps. */
export function useReceivedMediaReport(roomId: string, facts: HlsLevelFacts | undefined): void {
  const isActive = useAtomValue(activeRoomIdAtom) === roomId;
  const sending = useAtomValue(publisherMediaInfoAtom)[roomId]?.info.sending;

  useEffect(() => {
    if (!isActive || !facts) return;
    const report = {
      roomId,
      media: describeReceivedMedia(describeReceivedHlsMedia(facts, sending), NO_CONVERSION),
    };
    sharedStore.set(receivedMediaAtom, (held) =>
      JSON.stringify(held) === JSON.stringify(report) ? held : report,
    );
  }, [roomId, isActive, facts, sending]);

  useEffect(() => {
    if (!isActive) return;
    return () => sharedStore.set(receivedMediaAtom, (held) => (held?.roomId === roomId ? null : held));
  }, [roomId, isActive]);
}
