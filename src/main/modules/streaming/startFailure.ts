import type { PublishFailureCode } from "../../../shared/publishTelemetry";
import { JOIN_TIMEOUT_TEXT } from "../../../shared/streamingStatus";
import { errorText } from "../core/errorText";

export interface PublishFailure {
  code: PublishFailureCode;
  message?: string;
  /** Only when the gateway refused. */
  janusCode?: number;
}

/** The first that matches decides. */
const CODES: [RegExp, PublishFailureCode][] = [
  [/native addon not available/i, "native_unavailable"],
  [/janus url missing/i, "config_error"],
  [new RegExp(JOIN_TIMEOUT_TEXT, "i"), "join_timeout"],
  [/failed to create offer/i, "offer_failed"],
  [/websocket|ECONN|ETIMEDOUT|ENOTFOUND|connect/i, "ws_error"],
];

export function janusErrorCode(message: string): number | undefined {
  const digits = /\(code:\s*(\d+)\)/.exec(message)?.[1];
  return digits === undefined ? undefined : Number(digits);
}

/** Sorts the failure of a start by its text. */
export function startFailure(error: unknown): PublishFailure {
  const message = errorText(error);
  const janusCode = janusErrorCode(message);
  if (janusCode !== undefined) return { code: "janus_error", message, janusCode };
  const code = CODES.find(([pattern]) => pattern.test(message))?.[1] ?? "start_error";
  return { code, message };
}
