import { useQuery } from "@tanstack/react-query";
import { apiErrorStatus } from "../../api/errors";
import { meetingApi } from "../../api/meetingApi";
import { userAtom } from "../../stores/identityState";
import { useAtomValue } from "../../stores/sharedStore";
import { adoptOwnPermissions } from "../participants/adoptOwnPermissions";

const MAX_RETRIES = 3;

function isRefused(error: unknown): boolean {
  const status = apiErrorStatus(error);
  return status === 401 || status === 403;
}

/** Asks what the signed-in participant may do here. Guests only ever watch. */
export function useMeetingPermissionsQuery(meetingId: string | undefined) {
  const userId = useAtomValue(userAtom)?.id;
  const { isLoading, isError, error } = useQuery({
    queryKey: ["permissions", meetingId, userId],
    enabled: Boolean(userId && meetingId),
    queryFn: async () => {
      const answer = await meetingApi.getPermissionsMe(meetingId ?? "");
      adoptOwnPermissions(answer);
      return answer;
    },
    retry: (failures, reason) => !isRefused(reason) && failures < MAX_RETRIES,
    retryDelay: 1000,
    staleTime: 0,
  });
  return { isLoading, isError, isAuthError: isError && isRefused(error) };
}
