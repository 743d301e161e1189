import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { activeRoomIdAtom, type WatchBlock, watchBlockAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { streamRefusalOf } from "../../stores/streamRefusals";

export interface WatchRefusal {
  roomId?: string | null;
  code?: string | null;
  error: string;
}

/** What the stage shows after a refusal; null when asking again may help. */
export function blockOfRefusal(refusal: WatchRefusal, activeRoomId: string | null): WatchBlock | null {
  const row = streamRefusalOf(refusal.code);
  if (!row?.blocks) return null;
  // A guest is refused everywhere; a check that failed concerns only the room that it names.
  const roomId = refusal.roomId ?? (row.blocks === "drm_check_failed" ? null : activeRoomId);
  if (!roomId) return null;
  const message = (row.prefersServiceText && refusal.error) || row.body;
  return { roomId, reason: row.blocks, message };
}

export const isGone = ({ code, error }: WatchRefusal): boolean =>
  code === "room_not_in_meeting" || error === "Stream not found";

let lastRefusedRoom: string | null | undefined;

/** One refusal reaches the page on several ways. */
export function trackGuestRefusal(roomId: string | null, source: "webrtc" | "hls"): void {
  if (lastRefusedRoom === roomId) return;
  lastRefusedRoom = roomId;
  mixpanelService.track(MixpanelEvent.MeetingRoomGuestAccessRefused, { roomId, source });
}

/** Media access was refused to a guest, which names no room. */
export function blockRefusedGuest(): void {
  const roomId = sharedStore.get(activeRoomIdAtom);
  trackGuestRefusal(roomId, "hls");
  if (roomId) sharedStore.set(watchBlockAtom, { roomId, reason: "guest_access" });
}
