import type { EventProperties } from "./scrubEventProperties";

/** Drops empty values; false and 0 stay. */
export function compactProps(record: EventProperties): EventProperties {
  return Object.fromEntries(
    Object.entries(record).filter(([, value]) => value !== null && value !== undefined && value !== ""),
  );
}
