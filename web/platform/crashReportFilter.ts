import type { ErrorEvent } from "@sentry/react";
import { redactUrl } from "./redactUrl";

const IGNORED_MESSAGES = [
  "InvalidAccessError",
  "Network Error",
  "No active video source",
  "No such room",
  "CancelledByUser",
  "canceled",
  "aborted",
];
const IGNORED_TYPES = ["AbortError", "CanceledError"];

function isNoise(event: ErrorEvent): boolean {
  if (event.tags?.url === "/users/me" && String(event.tags.status) === "403") return true;
  const { value: message = "", type = "" } = event.exception?.values?.[0] ?? {};
  return IGNORED_TYPES.includes(type) || IGNORED_MESSAGES.some((text) => message.includes(text));
}

/** URLs turn up in tags, extras, breadcrumbs and messages alike, so every string of the event is redacted. */
function redactTexts(value: unknown, depth = 0): unknown {
  if (typeof value === "string") return redactUrl(value);
  if (value === null || typeof value !== "object" || depth > 8) return value;
  if (Array.isArray(value)) return value.map((item) => redactTexts(item, depth + 1));
  if (Object.getPrototypeOf(value) !== Object.prototype) return value;
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, redactTexts(item, depth + 1)]));
}

export function beforeSend(event: ErrorEvent): ErrorEvent | null {
  if (isNoise(event)) return null;
  const { message, request, extra, tags, breadcrumbs, exception, contexts } = event;
  const parts = { message, request, extra, tags, breadcrumbs, exception, contexts };
  for (const [key, part] of Object.entries(parts)) {
    if (part !== undefined) Object.assign(event, { [key]: redactTexts(part) });
  }
  return event;
}
