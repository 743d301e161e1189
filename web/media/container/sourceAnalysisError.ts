import { errorMessage } from "../../lib/errorMessage";

export const UNSUPPORTED_FORMAT_TEXT = "This file format isn't supported for buffering.";
export const UNREADABLE_FILE_TEXT = "This file couldn't be read. Pick it again.";

/** Why a file cannot be buffered; retrying will not help. `message` is for the user, `detail` for the log. */
export class SourceAnalysisError extends Error {
  override readonly name = "SourceAnalysisError";

  constructor(
    message = UNSUPPORTED_FORMAT_TEXT,
    readonly detail = message,
  ) {
    super(message);
  }
}

export const noVideoTrack = () =>
  new SourceAnalysisError("This file has no video track.", "No video track found in moov");

const nameOf = (error: unknown) => (error as { name?: unknown } | null | undefined)?.name;

export function isSourceAnalysisError(error: unknown): error is SourceAnalysisError {
  return nameOf(error) === "SourceAnalysisError";
}

export function toSourceAnalysisError(error: unknown): SourceAnalysisError {
  if (isSourceAnalysisError(error)) return error;
  const detail = errorMessage(error);
  return new SourceAnalysisError(userText(nameOf(error), detail), detail);
}

function userText(name: unknown, message: string): string {
  if (name === "NotReadableError" || name === "NotFoundError") return UNREADABLE_FILE_TEXT;
  const isSizeRefusal = message.includes("can't be buffered yet") || message.includes("aren't supported yet");
  return isSizeRefusal ? message : UNSUPPORTED_FORMAT_TEXT;
}
