import { isApiError } from "../api/errors";

export const StreamingErrorCode = {
  INITIALIZATION_FAILED: "INITIALIZATION_FAILED",
  WEBRTC_FAILURE: "WEBRTC_FAILURE",
  INVALID_STATE: "INVALID_STATE",
  JANUS_HANGUP: "JANUS_HANGUP",
  JANUS_DISCONNECTED: "JANUS_DISCONNECTED",
  JANUS_RECONNECT_FAILED: "JANUS_RECONNECT_FAILED",
} as const;
export type StreamingErrorCode = (typeof StreamingErrorCode)[keyof typeof StreamingErrorCode];

export class StreamingError extends Error {
  override readonly name = "StreamingError";

  constructor(
    message: string,
    readonly code: StreamingErrorCode,
    readonly recoverable = true,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}

/** The user kept the stream that the same account runs in another workspace. */
export class CrossWorkspaceSupersedeCancelledError extends Error {
  override readonly name = "CrossWorkspaceSupersedeCancelledError";

  constructor() {
    super("Cross-workspace supersede cancelled by user");
  }
}

export function isCrossWorkspaceCancel(error: unknown): error is CrossWorkspaceSupersedeCancelledError {
  return error instanceof CrossWorkspaceSupersedeCancelledError;
}

/** The user has cancelled a question that the start had asked. */
export class StartDeclinedError extends Error {
  override readonly name = "StartDeclinedError";
}

/** The user declined what a start had asked: callers end quietly. */
export const isStartDeclined = (error: unknown): boolean =>
  isCrossWorkspaceCancel(error) || error instanceof StartDeclinedError;

export interface CrossWorkspaceConflict {
  code: "CROSS_WORKSPACE_STREAM_ACTIVE";
  currentWorkspaceSlug?: string;
}

/** The body of a refused request when the account already streams in another workspace. */
export function crossWorkspaceConflictOf(error: unknown): CrossWorkspaceConflict | undefined {
  const body = isApiError(error) ? error.response?.data : undefined;
  return body?.code === "CROSS_WORKSPACE_STREAM_ACTIVE" ? (body as CrossWorkspaceConflict) : undefined;
}

export function crossWorkspaceConfirmText(slug?: string | null): string {
  return slug
    ? `Your account is already streaming in ${slug} workspace. Starting here will stop that stream. Continue?`
    : "Your account is already streaming in another workspace. Starting here will stop that stream. Continue?";
}
