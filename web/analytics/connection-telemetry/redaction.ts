/*
 * Log lines hold secrets as headers, as JSON, as JSON inside JSON (every quote has backslashes before it) and
 * as printed objects (single quotes). A quoted value runs to its closing quote: passwords may hold spaces.
 */
const QUOTE = String.raw`\\*["']`;
const SEPARATOR = String.raw`(?:${QUOTE})?\s*[:=]\s*`;
const quotedBy = (quote: string) =>
  String.raw`(${quote})(?!${quote})[^${quote}\\\r\n]*(?:\\.[^${quote}\\\r\n]*)*`;
const NESTED_QUOTED = String.raw`(\\+")[^"\r\n]*[^"\\\r\n]`;
const BARE_VALUE = String.raw`[^\s",;}&]*[^\s",;}&\\]`;
const SECRET_KEY = String.raw`token|passw(?:or)?d|secret|credential|authorization|api[_-]?key|\b(?:pin|username|ice-pwd|ice-ufrag)`;

/** Applied in this order, each to the whole text; all of them take time that grows with its length only. */
const REDACTION_RULES: readonly (readonly [pattern: RegExp, replacement: string])[] = [
  [/eyJ(?:(?!eyJ)[\w-])+\.[\w-]+\.[\w-]*/g, "[jwt]"],
  [
    new RegExp(String.raw`\b((?:proxy-)?authorization${SEPARATOR}(?:${QUOTE})?)[\w-]+\s+${BARE_VALUE}`, "gi"),
    "$1[redacted]",
  ],
  [/Bearer\s+[\w.~+/-]+=*/gi, "Bearer [redacted]"],
  [/(^|[^\w.-])\/(?:Users|home)\/[^\s"'<>]*/g, "$1[path]"],
  [/\b[a-z]:[\\/]+Users[\\/]+[^\s"'<>]*/gi, "[path]"],
  [
    new RegExp(
      `((?:${SECRET_KEY})${SEPARATOR})(?:${quotedBy('"')}|${quotedBy("'")}|${NESTED_QUOTED}|${BARE_VALUE})`,
      "gi",
    ),
    "$1$2$3$4[redacted]",
  ],
  // Without the lookbehind, every character of a long word would start a search of its own.
  [/(?<![\w.+-])[\w.+-]+@[\w-]+(?:\.[\w-]+)+/g, "[email]"],
  [/\?[^\s"'<>)]+/g, "?[query]"],
  [/\b\d{1,3}(?:\.\d{1,3}){3}\b/g, "[ip]"],
  [/\b(?:[0-9a-f]{1,4}:){4,7}[0-9a-f]{1,4}\b/gi, "[ip]"],
  [/(?:\b[0-9a-f]{1,4}(?::[0-9a-f]{1,4})*)?::(?:[0-9a-f]{1,4}(?::[0-9a-f]{1,4})*)?\b(?![\w(])/gi, "[ip]"],
  [/\b[0-9a-f-]{36}\.local\b/gi, "[mdns]"],
  [/</g, "‹"],
  [/>/g, "›"],
];

/** Takes secrets, addresses, people and folders out of free text before it leaves the device. */
export function redactTelemetryText(text: string): string {
  return REDACTION_RULES.reduce((rest, [pattern, replacement]) => rest.replace(pattern, replacement), text);
}
