import { useQuery } from "@tanstack/react-query";
import { mirisApi } from "../../../api/mirisApi";
import type { ProviderStatus } from "./providerStatus";

/** Whether a Miris account is connected. Checked anew whenever a list shows it; a failure keeps the last answer. */
export function useMirisConnection(enabled = true): ProviderStatus {
  const { data, isLoading } = useQuery({
    queryKey: ["miris-status"],
    queryFn: mirisApi.getStatus,
    enabled,
    staleTime: 0,
    refetchOnMount: "always",
    retry: false,
  });
  return { loading: isLoading, authenticated: enabled && data?.connected === true };
}
