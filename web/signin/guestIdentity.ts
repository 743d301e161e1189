import { signOutSettled } from "../account/signingOut";
import { authActions, readStoredGuest } from "../account/useAuthActions";
import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import { normalizeEmail } from "../lib/normalizeEmail";
import type { GuestIdentity } from "../stores/identityState";

const ALPHABET = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_-";

function newGuestId(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(12));
  return `guest_${Array.from(bytes, (byte) => ALPHABET[byte % ALPHABET.length]).join("")}`;
}

export function readStoredGuestInfo(): { username: string; email: string } {
  const guest = readStoredGuest();
  return { username: guest?.name ?? "", email: guest?.email ?? "" };
}

export async function joinAs(guest: GuestIdentity): Promise<void> {
  await signOutSettled();
  authActions.setGuest(guest);
  mixpanelService.track(MixpanelEvent.MeetingRoomLoginAsGuest, {
    userName: guest.name.trim(),
    email: guest.email ?? "",
  });
  mixpanelService.setUserPropertiesOnce({ hasUsedMeetingRoom: true });
}

/** A guest who returns in the same tab keeps their identity. */
export async function joinAsGuest(name: string, email: string): Promise<void> {
  await joinAs({
    id: readStoredGuest()?.id ?? newGuestId(),
    name: name.trim(),
    email: normalizeEmail(email),
  });
}
