import type { PublishFailureCode } from "../../../shared/publishTelemetry";
import { JOIN_TIMEOUT_TEXT } from "../../../shared/streamingStatus";
import { errorText } from "../core/errorText";
import { GatewayConnectionError } from "../janus/gatewayConnection";

export interface PublishFailure {
  code: PublishFailureCode;
  message?: string;
  /** Only when the gateway refused. */
  janusCode?: number;
}

/** A failed start that says what kind of failure it is. */
export class PublishError extends Error {
  constructor(
    readonly code: PublishFailureCode,
    message: string,
    readonly janusCode?: number,
  ) {
    super(message);
  }
}

/** The start was stopped, or replaced by a newer one: nobody is told. */
export class StartCancelled extends Error {
  constructor() {
    super("The start was cancelled");
  }
}

export const joinTimeout = () => new PublishError("join_timeout", JOIN_TIMEOUT_TEXT);

export function startFailure(error: unknown): PublishFailure {
  const message = errorText(error);
  if (error instanceof PublishError) {
    const { code, janusCode } = error;
    return { code, message, ...(janusCode !== undefined && { janusCode }) };
  }
  return { code: error instanceof GatewayConnectionError ? "ws_error" : "start_error", message };
}
