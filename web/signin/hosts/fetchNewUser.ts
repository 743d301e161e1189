import { authApi } from "../../api/authApi";
import type { SessionUser } from "../../stores/identityState";

/** In an embedded browser, a session that was just made may not count for the very next request. */
export async function fetchNewUser({
  attempts,
  pauseMs,
}: {
  attempts: number;
  pauseMs: number;
}): Promise<SessionUser> {
  for (let attempt = 1; ; attempt++) {
    try {
      const user = await authApi.getMe();
      if (!user?.id) throw new Error("The session has no user");
      return user;
    } catch (error) {
      if (attempt >= attempts) throw error;
      await new Promise((resolve) => setTimeout(resolve, pauseMs));
    }
  }
}
