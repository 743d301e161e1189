import { apiErrorStatus, isApiError } from "../../api/errors";
import { errorMessage } from "../../lib/errorMessage";
import { ANNOTATION_PROVIDER_NAMES, type AnnotationProvider } from "../../stores/vocabulary";

/** An image request gets its refusal as bytes, too. */
function readBody(data: unknown): { message?: unknown } | null {
  if (!(data instanceof ArrayBuffer)) return data as { message?: unknown } | null;
  try {
    return JSON.parse(new TextDecoder().decode(data));
  } catch {
    return null;
  }
}

function refusalText(error: unknown): string | undefined {
  const message = isApiError(error) ? readBody(error.response?.data)?.message : undefined;
  const text = Array.isArray(message) ? message.join(", ") : message;
  return typeof text === "string" && text ? text : undefined;
}

/** Why a drawing wasn't saved, for its author and the presenter. */
export function annotationSaveErrorText(error: unknown, provider: AnnotationProvider): string {
  const refusal = refusalText(error);
  if (refusal) return refusal;
  const name = ANNOTATION_PROVIDER_NAMES[provider];
  if (apiErrorStatus(error) === 401) return `${name} session expired — reconnect ${name}.`;
  return errorMessage(error, "Unknown error");
}

/** For the log, and for comments that can't be read. */
export function requestErrorText(error: unknown): string {
  const status = apiErrorStatus(error);
  const texts = [status && `HTTP ${status}`, refusalText(error)].filter(Boolean);
  return texts.join(" — ") || errorMessage(error, "Unknown error");
}
