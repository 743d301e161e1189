import { STREAM_REFUSALS, type StreamRefusal, streamRefusalOf } from "../stores/streamRefusals";

export interface BlockMessage {
  title: string;
  body: string;
}

export const UNSUPPORTED_CODEC_REASON = "unsupported_codec";

const switchRefusals = (isListed: (refusal: StreamRefusal) => boolean): ReadonlySet<string> =>
  new Set(
    Object.entries<StreamRefusal>(STREAM_REFUSALS).flatMap(([code, row]) => (isListed(row) ? [code] : [])),
  );

/**
 * Refusals that come from the workspace's protection rules.
 * @public
 */
export const PROTECTION_BLOCK_CODES = switchRefusals(({ refusesSwitch }) => refusesSwitch === "protection");
export const PRESENTATION_SWITCH_CODES = switchRefusals(({ refusesSwitch }) => refusesSwitch !== undefined);

const UNSUPPORTED_CODEC: BlockMessage = {
  title: "DRM isn't available for this file",
  body: "This file's video format can't be protected with DRM. Re-upload it or turn DRM off.",
};

const UNKNOWN: BlockMessage = {
  title: "Can't present right now",
  body: "Please try again. If it keeps happening, contact support.",
};

/** One wording for each refusal of the service, wherever it shows. */
export function getStreamBlockMessage(code: string, details?: { reason?: string }): BlockMessage {
  if (code === "drm_unavailable_for_file" && details?.reason === UNSUPPORTED_CODEC_REASON) {
    return UNSUPPORTED_CODEC;
  }
  const { title, body } = streamRefusalOf(code) ?? UNKNOWN;
  return { title, body };
}

/** The message of a failed switch to another source; null when the failure says nothing that could be shown. */
export function parsePresentationSwitchError(error: unknown): BlockMessage | null {
  const title = "Couldn't change the presentation";
  if (typeof error === "string") return error ? { title, body: error } : null;
  if (typeof error !== "object" || error === null) return null;
  const { code, error: text, reason } = error as { code?: unknown; error?: unknown; reason?: unknown };
  if (typeof code === "string" && PRESENTATION_SWITCH_CODES.has(code)) {
    return getStreamBlockMessage(code, typeof reason === "string" ? { reason } : undefined);
  }
  return typeof text === "string" && text ? { title, body: text } : null;
}
