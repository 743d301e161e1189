/**
 * Reads a response's JSON; undefined when it is not what was asked for. Only what the page can't do without
 * is read, so that the check costs nothing at start and a service may leave out the rest.
 */
export type Reader<Value> = (json: unknown) => Value | undefined;

/** Any value but null. */
export const given: Reader<never> = (json) => (json ?? undefined) as never;

/** An object that has at least these fields. */
export function record<Body extends object>(
  fields: { [Field in keyof Body]?: Reader<Body[Field]> } = {},
): Reader<Body> {
  const readers = Object.entries<Reader<unknown> | undefined>(fields);
  return (json) => {
    if (typeof json !== "object" || json === null || Array.isArray(json)) return undefined;
    const body: Record<string, unknown> = { ...json };
    for (const [field, read] of readers) {
      body[field] = read?.(body[field]);
      if (body[field] === undefined) return undefined;
    }
    return body as Body;
  };
}

/** An object without a field that has to be there. No body at all counts as an empty one. */
export function optionalFields<Body extends Partial<Body> & object>(json: unknown): Body | undefined {
  return record<Body>()(json === "" || json == null ? {} : json);
}

/** A list that keeps its usable entries. */
export function listOf<Entry>(read: Reader<Entry>): Reader<Entry[]> {
  return (json) => (Array.isArray(json) ? json.flatMap((entry) => read(entry) ?? []) : undefined);
}
