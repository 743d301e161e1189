import { type RefObject, useEffect } from "react";
import { publisherMediaInfoAtom } from "../media/info/publisherMediaByRoom";
import { describeReceivedHlsMedia, describeReceivedMedia } from "../media/info/receivedMedia";
import { activeRoomIdAtom, receivedMediaAtom } from "../stores/meetingRoomState";
import { sharedStore, useAtomValue } from "../stores/sharedStore";
import type { HlsPort } from "./player/hlsPort";

const NO_CONVERSION = { ownConversionActive: false, ownConversionNeeded: false };

/**
 * Publishes what the player receives while its room is on the stage; the presenter's description fills the gaps. The port
 * calls `refreshRef` when that changes.
 */
export function useReceivedMediaReport(
  portRef: RefObject<Pick<HlsPort, "receivedMedia"> | null>,
  getRoomId: () => string,
  refreshRef: RefObject<(() => void) | null>,
): void {
  const roomId = getRoomId();
  const isActive = useAtomValue(activeRoomIdAtom) === roomId;
  const sending = useAtomValue(publisherMediaInfoAtom)[roomId]?.info.sending;

  useEffect(() => {
    if (!isActive) return;
    const refresh = () => {
      const facts = portRef.current?.receivedMedia();
      if (!facts) return;
      const media = describeReceivedMedia(describeReceivedHlsMedia(facts, sending), NO_CONVERSION);
      const report = { roomId, media };
      sharedStore.set(receivedMediaAtom, (held) =>
        JSON.stringify(held) === JSON.stringify(report) ? held : report,
      );
    };
    refreshRef.current = refresh;
    refresh();
    return () => {
      refreshRef.current = null;
    };
  }, [portRef, refreshRef, roomId, isActive, sending]);

  useEffect(() => {
    if (!isActive) return;
    return () => sharedStore.set(receivedMediaAtom, (held) => (held?.roomId === roomId ? null : held));
  }, [roomId, isActive]);
}
