import { authApi } from "../api/authApi";
import { retryWithDelays } from "../lib/retry";
import type { SessionUser } from "../stores/identityState";

/** Longer than a node needs to learn of a session. */
const RETRY_DELAYS_MS = [500, 1_000, 2_000];

/** A session that was just made may not count for the very next request. */
export function fetchNewUser(retryDelaysMs: readonly number[] = RETRY_DELAYS_MS): Promise<SessionUser> {
  return retryWithDelays(async () => {
    const user = await authApi.getMe();
    if (!user?.id) throw new Error("The session has no user");
    return user;
  }, retryDelaysMs);
}
