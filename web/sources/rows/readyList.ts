import type { ReadyItem, ReadySource } from "./readyItem";

/** The rows of one kind of storage, and what can be done with them. */
export interface ReadyList {
  sources: readonly ReadySource[];
  items: readonly ReadyItem[];
  isLoading?: boolean;
  select(item: ReadyItem): Promise<unknown>;
  /** Ends its presentation first. May ask before that. */
  remove(item: ReadyItem): Promise<void>;
  /** Starts a failed row again. */
  retry(item: ReadyItem): void;
}
