/**
 * Writes a request path with every value encoded. Values come from links and URLs, so one that holds
 * a slash or a question mark must stay inside its own segment.
 */
export function apiPath(parts: TemplateStringsArray, ...values: (string | number)[]): string {
  return parts.reduce((path, part, index) => path + encodeSegment(values[index - 1] ?? "") + part);
}

function encodeSegment(value: string | number): string {
  const segment = encodeURIComponent(value);
  // URL parsers resolve dot segments even when they arrive encoded, so these cannot be sent at all.
  if (segment === "" || segment === "." || segment === "..") {
    throw new Error(`"${value}" cannot be part of a request path`);
  }
  return segment;
}
