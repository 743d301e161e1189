import { type RefObject, useEffect, useRef, useState } from "react";
import { Spinner } from "./Spinner";

/**
 * How many rows of a long list to render: more as its end is scrolled to. Thousands at once would keep the page
 * busy for seconds. Another `listKey`, such as a search, starts from the top.
 */
export function useGrowingList(total: number, listKey = "", step = 100) {
  const [grown, setGrown] = useState({ listKey, count: step });
  const count = grown.listKey === listKey ? grown.count : step;
  return { count, hasMore: total > count, showMore: () => setGrown({ listKey, count: count + step }) };
}

interface LoadMoreSentinelProps {
  /** What scrolls the list; the page without one. */
  scrollArea?: RefObject<HTMLElement | null>;
  isLoading?: boolean;
  onReached: () => void;
}

/** Asks for more shortly before the list's end is scrolled into view. Needs a new key for each part of the list. */
export function LoadMoreSentinel({ scrollArea, isLoading = false, onReached }: LoadMoreSentinelProps) {
  const sentinel = useRef<HTMLDivElement>(null);
  const latest = useRef(onReached);
  latest.current = onReached;
  useEffect(() => {
    if (isLoading || !sentinel.current) return;
    const observer = new IntersectionObserver(
      (entries) => entries.some(({ isIntersecting }) => isIntersecting) && latest.current(),
      { root: scrollArea?.current, rootMargin: "0px 0px 200px 0px" },
    );
    observer.observe(sentinel.current);
    return () => observer.disconnect();
  }, [isLoading, scrollArea]);
  return (
    <div ref={sentinel} className="grid h-10 place-items-center text-ink-muted">
      {isLoading && <Spinner size={16} />}
    </div>
  );
}
