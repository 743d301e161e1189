import { useEffect } from "react";
import { useCurrentWorkspace } from "../../account/useCurrentWorkspace";
import { detectPlatform } from "../../platform/platform";
import { hostMeetingIdentity } from "../../realtime/meetingSocketQuery";
import { getSocket, onEachConnection } from "../../realtime/socket";
import { hostMeetingUserAtom } from "../../stores/hostMeetingUser";
import { currentIdentityAtom } from "../../stores/identityState";
import { useAtomValue } from "../../stores/sharedStore";

/** Sends the service what changed since the handshake, and again after a reconnect, which resets it. */
export function useAnnounceInMeeting(): void {
  const identity = useAtomValue(currentIdentityAtom);
  const hostUser = useAtomValue(hostMeetingUserAtom);
  const isUser = identity !== null && !identity.isGuest;
  const { resolvedSlug } = useCurrentWorkspace(isUser);
  const workspaceSlug = isUser ? resolvedSlug : null;
  const platformUserId = hostMeetingIdentity(identity, hostUser, detectPlatform()).id;

  useEffect(() => {
    if (!workspaceSlug) return;
    return onEachConnection(() => void getSocket()?.emit("set-workspace", { workspaceSlug }));
  }, [workspaceSlug]);
  useEffect(() => {
    if (!platformUserId) return;
    return onEachConnection(() => void getSocket()?.emit("update-platform-user-id", { platformUserId }));
  }, [platformUserId]);
}
