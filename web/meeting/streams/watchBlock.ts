import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { activeRoomIdAtom, type WatchBlock, watchBlockAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { getStreamBlockMessage } from "../../ui/streamBlockMessage";

export interface WatchRefusal {
  roomId?: string | null;
  code?: string | null;
  error: string;
}

/** What the stage shows after a refusal; null when asking again may help. */
export function blockOfRefusal(refusal: WatchRefusal, activeRoomId: string | null): WatchBlock | null {
  const { code, error } = refusal;
  const roomId = refusal.roomId ?? activeRoomId;
  if (code === "guest_access_disabled") return roomId ? { roomId, reason: "guest_access" } : null;
  if (code === "forensic_guest_blocked") {
    const { body } = getStreamBlockMessage(code);
    return roomId ? { roomId, reason: "forensic_guest", message: body } : null;
  }
  if ((code === "drm_check_failed" || code === "forensic_unavailable") && refusal.roomId) {
    return { roomId: refusal.roomId, reason: "drm_check_failed", ...(error && { message: error }) };
  }
  return null;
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
