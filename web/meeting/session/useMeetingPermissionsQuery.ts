import { useQuery } from "@tanstack/react-query";
import { useEffect, useState } from "react";
import { authActions } from "../../account/useAuthActions";
import { isSessionRefused } from "../../api/errors";
import { meetingApi } from "../../api/meetingApi";
import { useCurrentSocket } from "../../realtime/useCurrentSocket";
import { userAtom } from "../../stores/identityState";
import { isPresentingAtom } from "../../stores/presentation";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { adoptOwnPermissions } from "../participants/adoptOwnPermissions";

const MAX_RETRIES = 3;

/** Requested before the page was rendered. */
let askedAhead: { meetingId: string; answer: ReturnType<typeof meetingApi.getPermissionsMe> } | undefined;

/** Settles with the response. The page takes it too, and handles a failure. */
export function askPermissionsAhead(meetingId: string): Promise<unknown> {
  const answer = meetingApi.getPermissionsMe(meetingId);
  askedAhead = { meetingId, answer };
  return answer;
}

async function fetchOwnPermissions(meetingId: string) {
  const ahead = askedAhead;
  askedAhead = undefined;
  const answer = await (ahead?.meetingId === meetingId
    ? ahead.answer
    : meetingApi.getPermissionsMe(meetingId));
  adoptOwnPermissions(answer);
  return answer;
}

/** Asks what the signed-in participant may do here. Guests only ever watch. */
export function useMeetingPermissionsQuery(meetingId: string | undefined) {
  const userId = useAtomValue(userAtom)?.id;
  const { isLoading, isError, error, refetch } = useQuery({
    queryKey: ["permissions", meetingId, userId],
    enabled: Boolean(userId && meetingId),
    queryFn: () => fetchOwnPermissions(meetingId ?? ""),
    // The sign-in page ends a presentation. While the service is renewed, one node may not know the session yet.
    retry: (failures, reason) =>
      failures < MAX_RETRIES && (!isSessionRefused(reason) || sharedStore.get(isPresentingAtom)),
    retryDelay: 1000,
    staleTime: 0,
  });

  const [isGuestRefused, setGuestRefused] = useState(false);
  const socket = useCurrentSocket();
  useEffect(() => {
    if (!socket) return;
    const checkSession = () => {
      if (userId) void refetch();
      else void authActions.renewGuestSession().then((isLetIn) => setGuestRefused(!isLetIn));
    };
    // Signing out in another tab must stop the video here too.
    const askWhenDismissed = (reason: string) => {
      if (reason === "io server disconnect") checkSession();
    };
    // A session that ends while the page sleeps ends unheard: the connection is only refused from then on.
    const askWhenRefused = () => {
      if (!socket.active) checkSession();
    };
    socket.on("disconnect", askWhenDismissed);
    socket.on("connect_error", askWhenRefused);
    return () => {
      socket.off("disconnect", askWhenDismissed);
      socket.off("connect_error", askWhenRefused);
    };
  }, [socket, userId, refetch]);

  return { isLoading, isError, isAuthError: isGuestRefused || (isError && isSessionRefused(error)) };
}
