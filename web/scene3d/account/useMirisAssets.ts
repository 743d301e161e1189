import { useCallback, useEffect, useRef, useState } from "react";
import { apiErrorMessage, isUnauthorizedError, SERVER_UNREACHABLE_TEXT } from "../../api/errors";
import type { MirisAsset } from "../../api/mirisApi";
import { mirisApi } from "../../api/mirisApi";
import { errorMessage } from "../../lib/errorMessage";
import { retryInBackground } from "../../lib/retry";

const SEARCH_SETTLE_MS = 300;

interface AssetList {
  assets: MirisAsset[];
  nextCursor: string | null;
  /** The page that is under way. */
  loading: "first" | "next" | null;
  /** While a page is loading: why that takes so long. */
  error: string | null;
  /** The account's session has ended. */
  authFailed: boolean;
}

const EMPTY: AssetList = { assets: [], nextCursor: null, loading: null, error: null, authFailed: false };
/** The first page is on its way, or will be. */
const UNLOADED: AssetList = { ...EMPTY, loading: "first" };

/** The assets of the connected account, page by page. */
export function useMirisAssets({ enabled = true }: { enabled?: boolean } = {}) {
  const [list, setList] = useState(UNLOADED);
  const [searchQuery, setSearchQuery] = useState("");
  /** Ends the request that a newer one has replaced. */
  const latest = useRef(new AbortController());

  const load = useCallback(async (query: string, cursor?: string) => {
    latest.current.abort();
    latest.current = new AbortController();
    const { signal } = latest.current;
    const loading = cursor ? "next" : "first";
    setList((held) => ({ ...held, loading, error: null, authFailed: false }));
    const search = query.trim() || undefined;
    let failures = 0;
    const request = async () => {
      // Most outages are over with the second attempt.
      if (failures > 1) setList((held) => ({ ...held, error: SERVER_UNREACHABLE_TEXT }));
      failures += 1;
      return mirisApi.listAssets({ cursor, search });
    };
    try {
      const { items = [], next_cursor } = await retryInBackground(request, signal);
      if (signal.aborted) return;
      setList((held) => ({
        ...EMPTY,
        assets: cursor ? [...held.assets, ...items] : items,
        nextCursor: next_cursor || null,
      }));
    } catch (failure) {
      if (signal.aborted) return;
      const error = apiErrorMessage(failure) ?? errorMessage(failure, "Failed to load Miris assets");
      const authFailed = isUnauthorizedError(failure);
      setList((held) => ({ ...(cursor ? held : EMPTY), loading: null, error, authFailed }));
    }
  }, []);

  useEffect(() => {
    if (!enabled) {
      // The next account has other assets.
      setList(UNLOADED);
      return;
    }
    const timer = setTimeout(() => void load(searchQuery), SEARCH_SETTLE_MS);
    return () => {
      clearTimeout(timer);
      latest.current.abort();
    };
  }, [enabled, searchQuery, load]);

  const { assets, nextCursor, loading, error, authFailed } = list;
  return {
    assets,
    loading: loading === "first",
    paginationLoading: loading === "next",
    error,
    authFailed,
    hasMore: nextCursor !== null,
    searchQuery,
    setSearchQuery,
    loadMore() {
      if (enabled && nextCursor && !loading) void load(searchQuery, nextCursor);
    },
    refresh() {
      if (enabled) void load(searchQuery);
    },
  };
}
