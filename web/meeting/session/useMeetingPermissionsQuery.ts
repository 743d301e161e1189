import { useQuery } from "@tanstack/react-query";
import { useEffect, useState } from "react";
import { checkSession } from "../../account/checkSession";
import { authActions } from "../../account/useAuthActions";
import { failureOf } from "../../api/errors";
import { meetingApi } from "../../api/meetingApi";
import { setSessionUnknownHandler } from "../../api/playbackAuth";
import { mayPass } from "../../lib/retry";
import { onRefusal } from "../../realtime/socket";
import { userAtom } from "../../stores/identityState";
import { isPresentingAtom } from "../../stores/presentation";
import { useFirstLoad } from "../../stores/queryClient";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { useUnmountSignal } from "../../ui/useUnmountSignal";
import { adoptOwnPermissions } from "../participants/adoptOwnPermissions";
import { withLaterPermissions } from "../participants/participantsState";
import { takeAhead } from "../state/meetingAhead";

const MAX_RETRIES = 3;

async function fetchOwnPermissions(meetingId: string, id: string) {
  const ahead = takeAhead("permissions");
  const isAhead = ahead?.meetingId === meetingId;
  const requestedAt = isAhead ? 0 : performance.now();
  const answer = await (isAhead ? ahead.answer : meetingApi.getPermissionsMe(meetingId));
  adoptOwnPermissions(withLaterPermissions({ ...answer, id }, requestedAt));
  return answer;
}

/** Asks what the signed-in participant may do here, and notices the end of anybody's session. Guests only ever watch. */
export function useMeetingPermissionsQuery(meetingId: string | undefined) {
  const userId = useAtomValue(userAtom)?.id;
  const query = useQuery({
    queryKey: ["permissions", meetingId, userId],
    enabled: Boolean(userId && meetingId),
    queryFn: () => fetchOwnPermissions(meetingId ?? "", userId ?? ""),
    // A refusal leads to the sign-in page, which ends a presentation.
    retry: (failures, reason) =>
      failures < MAX_RETRIES && (mayPass(reason) || sharedStore.get(isPresentingAtom)),
    staleTime: 0,
  });
  const { isLoading, isError, error, refetch } = query;
  // A room that is shown without an answer stays while the page asks again.
  const isFirstLoad = useFirstLoad(query);

  const [isSignedOut, setSignedOut] = useState(false);
  const isSessionUnknown = failureOf(error) === "unauthorized";
  const unmountSignal = useUnmountSignal();
  useEffect(() => {
    const checkUser = async () => {
      const user = await checkSession(unmountSignal());
      if (user) await refetch();
      else setSignedOut(true);
    };
    const checkGuest = async () => {
      setSignedOut(!(await authActions.renewGuestSession()));
    };
    // A service that can't say is asked again after the next refusal.
    const check = () => void (userId ? checkUser() : checkGuest()).catch(() => {});
    if (isSessionUnknown) check();
    // What this page presents goes on without the session, and the sign-in page would end it.
    setSessionUnknownHandler(() => sharedStore.get(isPresentingAtom) || check());
    // Signing out in another tab must stop the video here too.
    const stopListening = onRefusal(check);
    return () => {
      setSessionUnknownHandler(null);
      stopListening();
    };
  }, [userId, isSessionUnknown, refetch, unmountSignal]);

  return {
    isLoading: isLoading && isFirstLoad,
    isError,
    isAuthError: isSignedOut || failureOf(error) === "refused",
  };
}
