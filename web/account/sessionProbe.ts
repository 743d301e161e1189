import { buildLoginRedirectUrl, LOGIN_ROUTES, loginPathFor } from "../platform/routePaths";
import { userAtom } from "../stores/identityState";
import { lossAtom } from "../stores/loss";
import { sharedStore } from "../stores/sharedStore";
import { checkSession } from "./checkSession";

/** Set while a probe runs, and for good once it sends the page away. */
let isProbing = false;

/** After a refused request: leads somebody who was signed out to the sign-in page. Never rejects. */
export async function probeSession(): Promise<void> {
  if (isProbing) return;
  isProbing = true;
  isProbing = await checkSession().then(
    (user) => (user ? reloadForSomeoneElse(user.id) : leaveForSignIn()),
    () => false,
  );
}

/** Somebody else has signed in in another tab, and this page still shows the former user's workspaces. */
function reloadForSomeoneElse(userId: string): boolean {
  const shown = sharedStore.get(userAtom);
  if (shown === null || shown.id === userId || sharedStore.get(lossAtom)) return false;
  window.location.reload();
  return true;
}

function leaveForSignIn(): boolean {
  const { pathname, search } = window.location;
  // The page that was refused may have gone to a sign-in page of its own meanwhile. A presentation goes on without the
  // session.
  if (sharedStore.get(lossAtom) || LOGIN_ROUTES.includes(pathname)) return false;
  // Only a meeting's own sign-in page also lets guests in.
  const signInUrl = pathname.startsWith("/web/")
    ? buildLoginRedirectUrl("web", window.location)
    : loginPathFor(pathname + search);
  // "Back" must not show the refused page again, perhaps with what it held.
  window.location.replace(signInUrl);
  return true;
}
