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

/**
 * The user declined what a start asked: to stop the stream that the same account runs in another workspace, or to be seen in
 * another meeting. Callers end quietly.
 */
export class CrossWorkspaceSupersedeCancelledError extends Error {
  override readonly name = "CrossWorkspaceSupersedeCancelledError";

  constructor() {
    super("Cross-workspace supersede cancelled by user");
  }
}

export function isCrossWorkspaceCancel(error: unknown): error is CrossWorkspaceSupersedeCancelledError {
  return error instanceof CrossWorkspaceSupersedeCancelledError;
}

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
  const where = slug ? `${slug} workspace` : "another workspace";
  return `Your account is already streaming in ${where}. Starting here will stop that stream. Continue?`;
}
