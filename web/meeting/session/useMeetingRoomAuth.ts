import { useLayoutEffect, useRef, useState } from "react";
import { useNavigate } from "react-router";
import { identifyVisitor } from "../../account/identifyVisitor";
import { signInWithLink } from "../../account/signInWithLink";
import { trackMeetingRoomLogin } from "../../account/trackMeetingRoomLogin";
import { detectPlatform } from "../../platform/platform";
import { buildLoginRedirectUrl } from "../../platform/routePaths";
import { currentIdentityAtom } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { meetingAhead } from "../state/meetingAhead";

/** The one-time code that another surface put into the URL, which then no longer holds it. */
function takeAuthCode(): string | null {
  const { pathname, search, hash } = window.location;
  const params = new URLSearchParams(hash.replace(/^#/, ""));
  const code = params.get("authCode");
  if (code === null) return null;
  params.delete("authCode");
  const rest = String(params);
  // The router keeps its place in the entry's state.
  window.history.replaceState(window.history.state, "", pathname + search + (rest && `#${rest}`));
  return code;
}

async function signInByUrl(): Promise<void> {
  const code = takeAuthCode();
  if (code) await signInWithLink(code);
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
