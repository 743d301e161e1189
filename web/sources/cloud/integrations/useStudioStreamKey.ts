import { useQuery } from "@tanstack/react-query";
import { studioApiKeyApi } from "../../../api/studioApiKeyApi";
import { queryClient } from "../../../stores/queryClient";
import { useAtomValue } from "../../../stores/sharedStore";
import { currentOrganizationIdAtom } from "../../../stores/workspaceState";

const STREAM_KEY = "studio-api-key";

/** The studio's stream key of this person in the current workspace; empty when there is none. */
export function useStudioStreamKey(): { streamKey: string; isLoading: boolean } {
  const organizationId = useAtomValue(currentOrganizationIdAtom);
  const { data, isLoading } = useQuery({
    queryKey: [STREAM_KEY, organizationId ?? "personal"],
    queryFn: studioApiKeyApi.getApiKey,
    gcTime: 300_000,
    refetchOnMount: true,
  });
  return { streamKey: data?.apiKey ?? "", isLoading };
}

export async function resetStudioStreamKey(): Promise<void> {
  await studioApiKeyApi.resetApiKey();
  // The former key no longer works, and must not be copied while the new one is awaited.
  await queryClient.resetQueries({ queryKey: [STREAM_KEY] });
}
