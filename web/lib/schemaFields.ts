import * as z from "zod/mini";
import { noteMismatch } from "./mismatches";

// Schemas for data from outside: an invalid part is dropped, and the rest is kept.

type Schema = z.ZodMiniType;

interface Refused {
  value: unknown;
  error: Pick<z.core.$ZodError, "issues">;
}

/** Takes the place of an invalid value, and says so unless that is null. */
const insteadOfInvalid =
  (replacement: unknown) =>
  ({ value, error }: Refused) => {
    const wanted = error.issues.map((issue) =>
      "values" in issue ? issue.values.join("|") : "expected" in issue ? issue.expected : issue.code,
    );
    if (value !== null) noteMismatch(`field (${wanted})`, `a ${typeof value} in place of ${wanted}`);
    return replacement as undefined;
  };

/** A field that may be missing. Null and invalid values count as missing. */
export function optional<Field extends Schema>(field: Field) {
  const read: unknown = z.catch(z.optional(field), insteadOfInvalid(undefined));
  return read as z.ZodMiniOptional<z.ZodMiniType<z.output<Field>, z.input<Field> | null>>;
}

/** A field whose missing or invalid value counts as `value`. */
export function withDefault<Field extends Schema>(field: Field, value: z.output<Field>) {
  const read: unknown = z.catch(z._default(field, value as never), insteadOfInvalid(value) as never);
  return read as z.ZodMiniDefault<z.ZodMiniType<z.output<Field>, z.input<Field> | null>>;
}

function validEntries<Entry extends Schema>(entry: Entry, given: unknown[]): z.output<Entry>[] {
  return given.flatMap((one) => {
    const { success, data, error } = entry.safeParse(one);
    if (success) return [data];
    const problem = z.prettifyError(error);
    noteMismatch(`list entry (${problem})`, problem);
    return [];
  });
}

type ListOf<Entry extends Schema> = z.ZodMiniType<z.output<Entry>[], z.input<Entry>[]>;

/** A list that keeps its valid entries. */
export function listOf<Entry extends Schema>(entry: Entry): ListOf<Entry> {
  const read: unknown = z.pipe(
    z.array(z.unknown()),
    z.transform((given) => validEntries(entry, given)),
  );
  return read as ListOf<Entry>;
}

/** Like `listOf`; a missing list is an empty one. Anything else is no list, and invalid. */
export function listOrEmpty<Entry extends Schema>(entry: Entry) {
  const read: unknown = z.pipe(
    z.nullish(z.array(z.unknown())),
    z.transform((given) => validEntries(entry, given ?? [])),
  );
  return read as z.ZodMiniDefault<z.ZodMiniType<z.output<Entry>[], z.input<Entry>[] | null>>;
}
