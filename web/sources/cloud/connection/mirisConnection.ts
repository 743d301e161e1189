import { useQuery } from "@tanstack/react-query";
import { mirisApi } from "../../../api/mirisApi";
import { queryClient, useFirstLoad } from "../../../stores/queryClient";
import type { ProviderStatus } from "./providerStatus";

const STATUS_KEY = ["miris-status"];

export const refreshMirisConnection = () => queryClient.invalidateQueries({ queryKey: STATUS_KEY });

/** Whether a Miris account is connected. Checked anew whenever a list shows it; a failure keeps the last answer. */
export function useMirisConnection(enabled = true): ProviderStatus {
  const queryFn = mirisApi.getStatus;
  const status = useQuery({ queryKey: STATUS_KEY, queryFn, refetchOnMount: "always", enabled });
  return { loading: useFirstLoad(status), authenticated: status.data?.connected === true };
}
