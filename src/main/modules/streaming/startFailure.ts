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

/**
 * For the texts of the engine and the gateway. Today these can match only the last row: the app's own failures carry
 * their code.
 */
const CODES_BY_TEXT: [text: RegExp, code: PublishFailureCode][] = [
  [/native addon not available/i, "native_unavailable"],
  [/janus url missing/i, "config_error"],
  [/timeout waiting for room join/i, "join_timeout"],
  [/failed to create offer/i, "offer_failed"],
  // The engine's own peer connection is another matter.
  [/websocket|ECONN|ETIMEDOUT|ENOTFOUND|(?<!peer )connect/i, "ws_error"],
];

/** The gateway's code in a text such as "No such room (code: 426)". */
function janusErrorCode(message: string): number | undefined {
  const code = /\(code:\s*(\d+)\)/.exec(message)?.[1];
  return code === undefined ? undefined : Number(code);
}

export function startFailure(error: unknown): PublishFailure {
  const message = errorText(error);
  if (error instanceof PublishError) {
    const { code, janusCode } = error;
    return { code, message, ...(janusCode !== undefined && { janusCode }) };
  }
  if (error instanceof GatewayConnectionError) return { code: "ws_error", message };
  const janusCode = janusErrorCode(message);
  if (janusCode !== undefined) return { code: "janus_error", message, janusCode };
  const code = CODES_BY_TEXT.find(([text]) => text.test(message))?.[1] ?? "start_error";
  return { code, message };
}
