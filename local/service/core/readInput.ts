import type { z } from "zod";
import { Refusal } from "./refusal";

const textOf = (issue: z.core.$ZodIssue): string => {
  // As the service words it: pages send a request again without the fields that an older one refuses.
  if (issue.code === "unrecognized_keys") return `property ${issue.keys.join(", ")} should not exist`;
  return issue.path.length > 0 ? `${issue.path.join(".")}: ${issue.message}` : issue.message;
};

/** Foreign data as the schema wants it, or a refusal that names the first fault. */
export function readInput<Schema extends z.ZodType>(schema: Schema, input: unknown): z.output<Schema> {
  const result = schema.safeParse(input ?? {});
  if (result.success) return result.data;
  const messages = result.error.issues.map(textOf);
  throw new Refusal(400, "invalid_request", messages[0] ?? "Invalid request.", { message: messages });
}

/** Well above any message of the application, and far below what overflows the stack. */
const MAX_DEPTH = 32;

/** `JSON.parse` reads any depth, but whatever stores such a value or passes it on would overflow the stack. */
export function isNestedTooDeeply(value: unknown, depth = 0): boolean {
  if (value === null || typeof value !== "object" || ArrayBuffer.isView(value)) return false;
  return depth >= MAX_DEPTH || Object.values(value).some((item) => isNestedTooDeeply(item, depth + 1));
}
