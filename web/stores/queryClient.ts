import { QueryClient } from "@tanstack/react-query";
import { backoffMs, spreadMs } from "../lib/backoff";

/** Queries that need caching set their own times. */
export const queryClient = new QueryClient({
  defaultOptions: {
    queries: {
      refetchOnWindowFocus: false,
      refetchOnMount: false,
      refetchOnReconnect: false,
      staleTime: 0,
      gcTime: 0,
      retryDelay: (failures) => spreadMs(backoffMs(failures + 1, 1000, 30_000), Math.random()),
    },
  },
});
