/*
 * Prepares log text for telemetry by redacting it and bounding its size. In both functions
 * redaction comes before the cut, so that it sees each line or message whole.
 */
import { redactTelemetryText } from "./redaction";

const LOG_TAIL_MAX_LINES = 50;
const LOG_TAIL_MAX_BYTES = 8_192;
const TELEMETRY_MESSAGE_MAX = 500;

const encoder = new TextEncoder();

export function utf8Length(text: string): number {
  return encoder.encode(text).length;
}

/** The newest lines that fit, redacted, oldest first. */
export function boundedLogTail(
  lines: readonly string[],
  maxLines = LOG_TAIL_MAX_LINES,
  maxBytes = LOG_TAIL_MAX_BYTES,
): string {
  const kept: string[] = [];
  let bytes = 0;
  // Goes from the newest line back, so that the oldest lines are dropped when space runs out;
  // `unshift` restores the original order.
  for (const line of lines.slice(-maxLines).reverse()) {
    const redacted = redactTelemetryText(line);
    // Measures the redacted text, since that is what is sent, and adds one byte for the line
    // break.
    bytes += utf8Length(redacted) + 1;
    if (bytes > maxBytes) {
      // If even the newest line is too long, its end is kept rather than returning nothing.
      if (kept.length === 0) kept.push(redacted.slice(-(maxBytes - 1)));
      break;
    }
    kept.unshift(redacted);
  }
  return kept.join("\n");
}

export function telemetryMessage(value: unknown): string | undefined {
  return value == null ? undefined : redactTelemetryText(String(value)).slice(0, TELEMETRY_MESSAGE_MAX);
}
