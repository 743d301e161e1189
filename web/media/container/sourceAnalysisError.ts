import { errorMessage } from "../../lib/errorMessage";

const DEFAULT_TEXT = "This file format isn't supported for buffering.";
export const UNSUPPORTED_FORMAT_TEXT = `${DEFAULT_TEXT}\nExport it as MP4 or MOV.`;
export const UNREADABLE_FILE_TEXT = "This file couldn't be read. Pick it again.";

/** Why a file cannot be buffered; retrying will not help. `message` is for the user, `detail` for the log. */
export class SourceAnalysisError extends Error {
  override readonly name = "SourceAnalysisError";

  constructor(
    message = DEFAULT_TEXT,
    readonly detail = message,
  ) {
    super(message);
  }
}

/** A sound file, for all that is known, which the desktop app may be able to play. */
export class UnsupportedFormatError extends SourceAnalysisError {}

const UNDECODABLE_VIDEO_TEXT = "Part of this file's video can't be decoded. Export it again.";

export const undecodableVideo = (detail: string) => new SourceAnalysisError(UNDECODABLE_VIDEO_TEXT, detail);

/** Names the command that failed, too, for those who help the presenter. A row has room for the advice alone. */
export const failedEncode = (failure: string) =>
  new SourceAnalysisError(`${UNDECODABLE_VIDEO_TEXT} ${failure}`, failure);

export const noVideoTrack = (detail = "No video track found in moov") =>
  new SourceAnalysisError("This file has no video track.", detail);

export const FILE_CHANGED_TEXT = "This file was changed. Pick it again.";

/** After it was picked: what was read of it before doesn't fit any more. */
export class FileChangedError extends SourceAnalysisError {
  constructor() {
    super(FILE_CHANGED_TEXT);
  }
}

const nameOf = (error: unknown) => (error as { name?: unknown } | null | undefined)?.name;

export function isSourceAnalysisError(error: unknown): error is SourceAnalysisError {
  return nameOf(error) === "SourceAnalysisError";
}

/** The browser can't read a file any more that was changed or moved after it was picked. */
export const isUnreadableFile = (error: unknown) =>
  ["NotReadableError", "NotFoundError"].includes(String(nameOf(error)));

export function toSourceAnalysisError(error: unknown): SourceAnalysisError {
  if (isSourceAnalysisError(error)) return error;
  const detail = errorMessage(error);
  if (isUnreadableFile(error)) return new SourceAnalysisError(UNREADABLE_FILE_TEXT, detail);
  if (detail.startsWith("No video track")) return noVideoTrack(detail);
  return new UnsupportedFormatError(UNSUPPORTED_FORMAT_TEXT, detail);
}
