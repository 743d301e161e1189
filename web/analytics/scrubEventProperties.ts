/**
 * Removes personal keys from event properties, also inside nested plain objects and arrays.
 * `scrubEventProperties` and `scrubValue` call each other to go down the levels, and both return
 * the same reference when nothing changed, which is how the level above knows whether it has to
 * copy.
 */
export type EventProperties = Record<string, unknown>;

const PERSONAL_KEYS = new Set([
  "email",
  "$email",
  "userEmail",
  "userName",
  "address",
  "publisherName",
  "presenterName",
  "displayName",
  "userPrincipalName",
  "phone",
]);
/**
 * These are removed too, but their extension is kept as `fileExtension`.
 */
const FILE_NAME_KEYS = new Set(["fileName", "filename"]);

/**
 * Dates, maps and class instances fail this check and pass through untouched.
 */
function isPlainRecord(value: unknown): value is EventProperties {
  return typeof value === "object" && value !== null && Object.getPrototypeOf(value) === Object.prototype;
}

/**
 * "Cut 3.MOV" gives "mov"; an ending longer than eight characters gives undefined.
 */
function extensionOf(fileName: unknown): string | undefined {
  return typeof fileName === "string" ? /\.([a-z0-9]{1,8})$/i.exec(fileName)?.[1]?.toLowerCase() : undefined;
}

function scrubValue(value: unknown): unknown {
  if (Array.isArray(value)) {
    const scrubbed = value.map(scrubValue);
    // `map` makes a new array even when nothing changed, so the entries are compared to hand back
    // the original.
    return scrubbed.some((entry, index) => entry !== value[index]) ? scrubbed : value;
  }
  return isPlainRecord(value) ? scrubEventProperties(value) : value;
}

/**
 * Takes personal data out of what callers pass. Copies on write: an untouched record comes back as it is,
 * and the caller's own objects are never changed.
 */
export function scrubEventProperties(record: EventProperties): EventProperties {
  let copy: EventProperties | undefined;
  for (const [key, value] of Object.entries(record)) {
    if (PERSONAL_KEYS.has(key) || FILE_NAME_KEYS.has(key)) {
      copy ??= { ...record };
      delete copy[key];
      if (FILE_NAME_KEYS.has(key)) {
        const fileExtension = extensionOf(value);
        // An extension the caller gave wins, wherever it stands in the record, because the copy
        // already holds all keys.
        if (fileExtension && copy.fileExtension === undefined) copy.fileExtension = fileExtension;
      }
      continue;
    }
    const scrubbed = scrubValue(value);
    if (scrubbed !== value) {
      copy ??= { ...record };
      copy[key] = scrubbed;
    }
  }
  return copy ?? record;
}
