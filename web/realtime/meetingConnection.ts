import { useEffect } from "react";
import { hostMeetingUserAtom } from "../stores/hostMeetingUser";
import { currentIdentityAtom, isGuestSessionPendingAtom } from "../stores/identityState";
import { sharedStore, useAtomValue } from "../stores/sharedStore";
import { storedWorkspaceSlugAtom } from "../stores/workspaceState";
import { meetingSocketQuery } from "./meetingSocketQuery";
import { ensureWebSocket } from "./socket";

/** Opens the meeting's connection for whoever is signed in; for a guest, once the service has made their session. */
export function connectToMeeting(meetingId: string): void {
  const identity = sharedStore.get(currentIdentityAtom);
  if (!identity) return;
  if (sharedStore.get(isGuestSessionPendingAtom)) {
    const stop = sharedStore.sub(isGuestSessionPendingAtom, () => {
      stop();
      connectToMeeting(meetingId);
    });
    return;
  }
  const hostUser = sharedStore.get(hostMeetingUserAtom);
  const workspaceSlug = sharedStore.get(storedWorkspaceSlugAtom);
  ensureWebSocket(identity.id, meetingSocketQuery(meetingId, identity, hostUser, workspaceSlug));
}

/** Keeps the page connected to its meeting, whoever signs in. Mounted once, by the meeting's page. */
export function useMeetingConnection(
  meetingId: string | undefined,
  connect: (meetingId: string) => unknown,
): void {
  const identityId = useAtomValue(currentIdentityAtom)?.id;
  const isGuestPending = useAtomValue(isGuestSessionPendingAtom);
  useEffect(() => {
    if (meetingId && identityId && !isGuestPending) connect(meetingId);
  }, [meetingId, identityId, isGuestPending, connect]);
}
