import { z } from "zod";

const Patterns = z.union([z.string().transform((one) => [one]), z.array(z.string())]);
const Statement = z.object({
  Effect: z.enum(["Allow", "Deny"]),
  Action: Patterns,
  Resource: Patterns.optional(),
  Principal: z.union([z.literal("*"), z.record(z.string(), Patterns)]).optional(),
  Condition: z.strictObject({ StringEquals: z.record(z.string(), Patterns).optional() }).optional(),
});
const Policy = z.object({ Statement: z.union([Statement.transform((one) => [one]), z.array(Statement)]) });

export interface AccessRequest {
  action: string;
  principal?: string;
  resource?: string;
  /** The values that conditions are held against. */
  context?: Record<string, string>;
}

/** Returns undefined for a text that is no policy, or uses more of the language than is known here. */
export function parsePolicy(text: string | undefined) {
  try {
    return Policy.parse(JSON.parse(text ?? ""));
  } catch {
    return undefined;
  }
}

/** Evaluates an access policy: something must allow the request, and nothing may deny it. */
export function policyAllows(
  text: string | undefined,
  { action, principal, resource, context = {} }: AccessRequest,
): boolean {
  const effects = (parsePolicy(text)?.Statement ?? [])
    .filter(({ Action, Resource, Principal, Condition }) => {
      const principals = Principal === "*" ? ["*"] : Object.values(Principal ?? {}).flat();
      const conditions = Object.entries(Condition?.StringEquals ?? {});
      return (
        matches(Action, action) &&
        (resource === undefined || matches(Resource ?? [], resource)) &&
        (principal === undefined || matches(principals, principal)) &&
        conditions.every(([key, values]) => values.some((value) => value === context[key]))
      );
    })
    .map(({ Effect }) => Effect);
  return effects.includes("Allow") && !effects.includes("Deny");
}

/** A "*" at the end of a pattern stands for any rest. */
const matches = (patterns: string[], value: string) =>
  patterns.some((pattern) =>
    pattern.endsWith("*") ? value.startsWith(pattern.slice(0, -1)) : value === pattern,
  );
