import type { ComponentType } from "react";
import type { useScreenshareOptions } from "../../screenshare/useScreenshareOptions";

export interface AddEntryProps {
  /** Something is listed or presented already: the entry adds to it. */
  hasContent: boolean;
  options: ReturnType<typeof useScreenshareOptions>;
}

/** A way to add something to present; renders a `SourceOptionRow`, or nothing where it is not offered. */
export type AddEntry = ComponentType<AddEntryProps>;
