import { authApi } from "../api/authApi";
import { retryWithDelays } from "../lib/retry";
import type { SessionUser } from "../stores/identityState";
import { NEW_NODE_MS } from "../stores/serviceDelays";

/** Until every node must know the session: the code that made it can't be used again. */
const RETRY_DELAYS_MS = [500, 1_000, 2_000, 3_500, NEW_NODE_MS - 7_000];

/** A session that was just made may not count for the very next request. */
export function fetchNewUser(): Promise<SessionUser> {
  return retryWithDelays(async () => {
    const user = await authApi.getMe();
    if (!user?.id) throw new Error("The session has no user");
    return user;
  }, RETRY_DELAYS_MS);
}
