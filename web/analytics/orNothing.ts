/** For facts that enrich a report: one that cannot be read is left out. */
export async function orNothing<Value>(
  read: (() => Promise<Value> | Value) | undefined,
): Promise<Value | undefined> {
  try {
    return await read?.();
  } catch {
    return undefined;
  }
}
