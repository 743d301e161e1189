export interface BlockMessage {
  title: string;
  body: string;
}

export const UNSUPPORTED_CODEC_REASON = "unsupported_codec";

/** Refusals that come from the workspace's protection rules. */
export const PROTECTION_BLOCK_CODES: ReadonlySet<string> = new Set([
  "drm_required",
  "forensic_required",
  "drm_unsupported_for_source",
  "forensic_unsupported_for_source",
  "drm_forensic_exclusive",
  "drm_unavailable_for_file",
  "forensic_stream_live",
]);

export const PRESENTATION_SWITCH_CODES: ReadonlySet<string> = new Set([
  ...PROTECTION_BLOCK_CODES,
  "no_playable_segments",
]);

const NOTHING_SHOWN_TEXT = "Nothing was shown. Try again. If it keeps happening, contact support.";

const MESSAGES: ReadonlyMap<string, BlockMessage> = new Map(
  Object.entries({
    org_pending_setup: {
      title: "Finish setting up your workspace",
      body: "Your workspace needs to be set up before you can present.",
    },
    not_org_member: {
      title: "You're not a member of this workspace",
      body: "Switch to a workspace you belong to, or ask an owner to invite you.",
    },
    org_selection_required: {
      title: "Choose a workspace",
      body: "You can present under more than one workspace. Open the menu (top-right) and pick a workspace, then present again.",
    },
    drm_required: {
      title: "DRM required",
      body: "Your organization requires DRM. Present a buffered file or a buffered screen with DRM turned on.",
    },
    forensic_required: {
      title: "Forensic watermarking required",
      body: "Your organization requires forensic watermarking, which only works for real-time presentations. Choose a file set to Never buffer, an app window or Premiere.",
    },
    drm_unsupported_for_source: {
      title: "DRM isn't available for this source",
      body: "DRM protects buffered files and buffered screenshare only. Turn DRM off or choose one of those sources.",
    },
    drm_unavailable_for_file: {
      title: "DRM isn't available for this file",
      body: "This file can't be presented with DRM. Turn DRM off or re-upload it.",
    },
    forensic_unsupported_for_source: {
      title: "Forensic watermarking isn't available for this source",
      body: "Forensic watermarking protects real-time streams only. Turn it off or present without buffering.",
    },
    drm_forensic_exclusive: {
      title: "Choose one protection",
      body: "DRM and forensic watermarking can't both be on for one presentation. Turn one off and try again.",
    },
    drm_not_applied: {
      title: "This presentation can't be protected with DRM",
      body: NOTHING_SHOWN_TEXT,
    },
    forensic_not_applied: {
      title: "This presentation can't be watermarked",
      body: NOTHING_SHOWN_TEXT,
    },
    forensic_stream_live: {
      title: "Can't switch to a buffered file",
      body: "This presentation is watermarked. Stop it and present again to switch to a buffered file.",
    },
    no_playable_segments: {
      title: "This file isn't ready",
      body: "This file has no playable video yet. Wait for it to finish buffering, or choose another file.",
    },
    forensic_guest_blocked: {
      title: "Sign in to watch",
      body: "This presentation is protected with forensic watermarking and requires signing in.",
    },
    drm_check_failed: {
      title: "Protected stream unavailable",
      body: "This protected stream could not be verified. Please try again in a moment.",
    },
    hardware_drm_unsupported: {
      title: "",
      body: "To view this protected presentation, please switch to Safari on Mac, or Chrome or Edge on Windows.",
    },
  }),
);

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
  return MESSAGES.get(code) ?? UNKNOWN;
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
