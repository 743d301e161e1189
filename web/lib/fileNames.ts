const VIDEO_EXTENSION = /\.(mp4|mov|avi|mkv|webm|m4v)$/i;
const VIDEO_FILE_NAME = /\.(3g2|3gp|avi|flv|mkv|mov|mp4|m4v|mxf|webm|wmv)$/i;

/** What a file chooser offers. */
export const ACCEPTED_VIDEO_TYPES =
  "video/mp4,video/quicktime,video/avi,video/x-matroska,video/webm,.mov,.mkv,.mxf";

export function isVideoFileName(name: string): boolean {
  return VIDEO_FILE_NAME.test(name);
}

/** The name a file streams under. Only "/" separates: a Windows path stays whole, as stored names rely on it. */
export function streamNameFromFile(path: string): string {
  const name = path.slice(path.lastIndexOf("/") + 1);
  return name.replace(VIDEO_EXTENSION, "").replace(/\s+/g, "_") || path;
}

/** The service may name a stored file with its folder and extension. A missing key equals nothing. */
export const isSameStorageKey = (one: string | null | undefined, other: string | null | undefined): boolean =>
  Boolean(one && other) && streamNameFromFile(one ?? "") === streamNameFromFile(other ?? "");

/** The last segment of a POSIX or Windows path; null when there is none. */
export function baseFileName(path: string | null | undefined): string | null {
  return path?.split(/[/\\]/).at(-1) || null;
}

/** For analytics: names of files and folders tell of unreleased work. */
export function withoutFile(text: string, path: string | null | undefined): string {
  const name = baseFileName(path);
  return path && name ? text.replaceAll(path, "<file>").replaceAll(name, "<file>") : text;
}

/** The path of a file's folder, with "/" also on Windows. */
export const folderOf = (path: string | undefined): string | undefined =>
  path?.split(/[/\\]/).slice(0, -1).join("/");

export function normalizeName(text: string): string {
  return text.replace(/\s+/g, " ").trim().toLowerCase();
}

export const isSameName = (one: string | null | undefined, other: string): boolean =>
  one != null && normalizeName(one) === normalizeName(other);

export interface TruncatableName {
  truncatable: string;
  suffix: string;
}

/** Lets a list shorten the middle of a long name and still show its last four characters and extension. */
export function splitFileNameForTruncation(fileName: string): TruncatableName {
  const dot = fileName.lastIndexOf(".");
  if (dot < 0) return { truncatable: fileName, suffix: "" };
  // By characters, as half an emoji is a broken sign.
  const base = Array.from(fileName.slice(0, dot));
  if (base.length <= 4) return { truncatable: "", suffix: fileName };
  return { truncatable: base.slice(0, -4).join(""), suffix: base.slice(-4).join("") + fileName.slice(dot) };
}
