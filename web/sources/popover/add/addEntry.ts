import type { ComponentType } from "react";
import type { ReadyItem } from "../../rows/readyItem";

export interface AddEntryProps {
  /** Something is listed or presented already: the entry adds to it. */
  hasContent: boolean;
  /** All that the panel lists, the row that is playing included. */
  rows: readonly ReadyItem[];
}

/** A way to add something to present; renders a `SourceOptionRow`, or nothing where it is not offered. */
export type AddEntry = ComponentType<AddEntryProps>;
