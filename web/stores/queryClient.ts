import { QueryClient } from "@tanstack/react-query";
import { useState } from "react";
import { backoffMs, spreadMs } from "../lib/backoff";
import { isOutage, mayPass } from "../lib/retry";
import { provideSignOutCleaner } from "./signOutCleaners";

const RETRIES = 3;
const ASK_AGAIN_MS = 10_000;

/** The wait until a failed query is sent again by itself. It must not change meanwhile, or it would start anew. */
export const askAgainMs = ({ errorUpdatedAt }: { errorUpdatedAt: number }): number =>
  spreadMs(ASK_AGAIN_MS, (errorUpdatedAt % 1000) / 1000);

/** Queries that need caching set their own times. */
export const queryClient = new QueryClient({
  defaultOptions: {
    queries: {
      refetchOnWindowFocus: false,
      refetchOnMount: false,
      refetchOnReconnect: false,
      staleTime: 0,
      gcTime: 0,
      retry: (failures, error) => failures < RETRIES && mayPass(error),
      retryDelay: (failures) => spreadMs(backoffMs(failures + 1, 1000, 30_000), Math.random()),
      refetchInterval: ({ state }) => isOutage(state.error) && askAgainMs(state),
    },
    // By default they wait, silently, until the browser reports a network again, and are sent even after "Cancel".
    mutations: { networkMode: "always" },
  },
});

// Some are kept for minutes or hours. A component that is still shown would wait forever for one that is taken from it.
provideSignOutCleaner("queries", () => queryClient.removeQueries({ type: "inactive" }));

/** Whether a view has to wait. Once its query has failed it shows the failure, also while the query is sent again. */
export function useFirstLoad({ isPending, isError }: { isPending: boolean; isError: boolean }): boolean {
  const [hasFailed, setHasFailed] = useState(false);
  if (!isPending && isError !== hasFailed) setHasFailed(isError);
  return isPending && !hasFailed;
}
