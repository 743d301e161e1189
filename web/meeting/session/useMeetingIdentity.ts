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
