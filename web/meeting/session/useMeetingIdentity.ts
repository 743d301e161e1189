import { currentIdentityAtom } from "../../stores/identityState";
import { useAtomValue } from "../../stores/sharedStore";

export function useMeetingIdentity() {
  const identity = useAtomValue(currentIdentityAtom);
  return {
    userId: identity?.id,
    userName: identity?.name,
    isGuest: identity?.isGuest ?? false,
    isAuthenticated: identity !== null,
  };
}

/** What this participant's colour is derived from. */
export function useAvatarUserKey(meetingId: string): string {
  return useMeetingIdentity().userId ?? `pending-user-${meetingId || "unknown"}`;
}
