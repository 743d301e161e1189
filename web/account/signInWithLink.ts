import { authApi } from "../api/authApi";
import type { SessionUser } from "../stores/identityState";
import { signedInMark } from "../stores/signedInMark";
import { checkSession } from "./checkSession";

/**
 * Signs in with the one-time code of a link. Anybody can make such a link, and the sign-in counts for the whole
 * browser: whoever is signed in there stays, unless `mayReplace` allows the change.
 */
export async function signInWithLink(
  code: string,
  mayReplace: (present: SessionUser) => Promise<boolean> = async () => false,
): Promise<void> {
  const present = await checkSession().catch(() => null);
  if (present?.id && !(await mayReplace(present))) return;
  // A code that fails may have been used by the tab before this one; the session decides.
  await authApi.exchangeAuthCode(code).then(signedInMark.set, () => undefined);
}
