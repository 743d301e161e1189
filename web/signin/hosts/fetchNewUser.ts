import { authApi } from "../../api/authApi";
import { retryWithDelays } from "../../lib/retry";
import type { SessionUser } from "../../stores/identityState";

/** In an embedded browser, a session that was just made may not count for the very next request. */
export function fetchNewUser(retryDelaysMs: readonly number[]): Promise<SessionUser> {
  return retryWithDelays(async () => {
    const user = await authApi.getMe();
    if (!user?.id) throw new Error("The session has no user");
    return user;
  }, retryDelaysMs);
}
