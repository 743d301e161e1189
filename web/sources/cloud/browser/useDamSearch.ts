import { useEffect, useRef, useState } from "react";
import type { DamBrowseItem } from "../../../api/damApi";
import { matchesSearch } from "../../../lib/matchesSearch";
import { useUnmountSignal } from "../../../ui/useUnmountSignal";

const FILTER_DELAY_MS = 300;

/** Filters a place by name. A search covers everything that the place holds, so its other pages are loaded first. */
export function useDamSearch(loadAllPages: () => Promise<void>) {
  const [isSearching, setSearching] = useState(false);
  const [searchQuery, setQuery] = useState("");
  const [filter, setFilter] = useState("");
  const [isLoading, setLoading] = useState(false);
  const opened = useRef(0);
  const unmountSignal = useUnmountSignal();

  useEffect(() => {
    const timer = setTimeout(() => setFilter(searchQuery.trim()), searchQuery ? FILTER_DELAY_MS : 0);
    return () => clearTimeout(timer);
  }, [searchQuery]);

  return {
    isSearching,
    searchQuery,
    onChange: setQuery,
    searchLoading: isSearching && isLoading,
    async open() {
      opened.current += 1;
      const number = opened.current;
      setSearching(true);
      setLoading(true);
      await loadAllPages();
      if (!unmountSignal().aborted && number === opened.current) setLoading(false);
    },
    close() {
      setSearching(false);
      setQuery("");
      setFilter("");
    },
    /** The matching items; null when nothing is being searched for. */
    filterItems: (items: readonly DamBrowseItem[]): readonly DamBrowseItem[] | null =>
      isSearching && filter ? items.filter(({ name }) => matchesSearch(name, filter)) : null,
  };
}

export type DamSearch = ReturnType<typeof useDamSearch>;
