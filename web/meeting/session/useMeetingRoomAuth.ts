import { useLayoutEffect, useRef, useState } from "react";
import { useNavigate } from "react-router";
import { askToChangeUser } from "../../account/askToChangeUser";
import { identifyVisitor } from "../../account/identifyVisitor";
import { signInWithLink } from "../../account/signInWithLink";
import { trackMeetingRoomLogin } from "../../account/trackMeetingRoomLogin";
import { detectPlatform } from "../../platform/platform";
import { buildLoginRedirectUrl } from "../../platform/routePaths";
import { currentIdentityAtom, type SessionUser } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { meetingAhead } from "../state/meetingAhead";

/** The one-time code that another surface put into the URL, and whose it is. The URL then no longer holds them. */
function takeAuthCode(): { code: string; userId: string | null } | null {
  const { pathname, search, hash } = window.location;
  const params = new URLSearchParams(hash.replace(/^#/, ""));
  const code = params.get("authCode");
  if (code === null) return null;
  const userId = params.get("userId");
  for (const name of ["authCode", "userId"]) params.delete(name);
  const rest = String(params);
  // The router keeps its place in the entry's state.
  window.history.replaceState(window.history.state, "", pathname + search + (rest && `#${rest}`));
  return { code, userId };
}

/** Not awaited: they see the meeting meanwhile, as whoever is signed in. */
async function offerToChangeUser(present: SessionUser, code: string): Promise<void> {
  if (!(await askToChangeUser(present, "To continue as yourself"))) return;
  await signInWithLink(code, async () => true);
  window.location.reload();
}

async function signInByUrl(): Promise<void> {
  const link = takeAuthCode();
  if (!link) return;
  const { code, userId } = link;
  await signInWithLink(code, async (present) => {
    if (userId !== null && userId !== present.id) void offerToChangeUser(present, code);
    return false;
  });
}

/** Signs the arriving participant in: by a code in the URL, their session, or the tab's guest. */
export function useMeetingRoomAuth(): { isLoading: boolean } {
  const [isLoading, setIsLoading] = useState(true);
  const navigate = useNavigate();
  /** The code works once: an effect that runs again awaits the same sign-in. */
  const signIn = useRef<Promise<void>>(null);

  // Once, before the first paint: later changes of identity are handled elsewhere.
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs on arrival only
  useLayoutEffect(() => {
    const arrival = new AbortController();
    const identify = async () => {
      await meetingAhead.visitor;
      if (sharedStore.get(currentIdentityAtom)) return true;
      signIn.current ??= signInByUrl();
      await signIn.current;
      const visitor = await identifyVisitor(arrival.signal);
      if (visitor === "user") trackMeetingRoomLogin(detectPlatform());
      return visitor !== null;
    };
    void identify().then((isKnown) => {
      if (arrival.signal.aborted) return;
      if (isKnown) setIsLoading(false);
      else void navigate(buildLoginRedirectUrl(detectPlatform(), window.location), { replace: true });
    });
    return () => arrival.abort();
  }, []);

  return { isLoading };
}
