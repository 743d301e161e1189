import { getDesktopBridge } from "../platform/getDesktopBridge";

export interface StreamRefusal {
  title: string;
  body: string;
  /** What the viewer's stage shows in place of the stream. Asking again would change nothing. */
  blocks?: string;
  /** The service's own text says more, where it sends one. */
  prefersServiceText?: true;
  /** It can also refuse another source for a running presentation; "protection" because of the workspace's rules. */
  refusesSwitch?: "protection" | "file";
}

const NOTHING_SHOWN_TEXT = "Nothing was shown. Try again. If it keeps happening, contact support.";
const CHOOSE_WORKSPACE_TEXT =
  "You can present under more than one workspace. Open the menu (top-right) and pick a workspace, then present again.";
const MENU = "Open the menu (top-right)";
const UNVERIFIED = {
  title: "Protected stream unavailable",
  body: "This protected stream could not be verified. Please try again in a moment.",
  blocks: "drm_check_failed",
  prefersServiceText: true,
} as const;

/** Why the service, or the page itself, refuses to present or to show a stream: a row for each code. */
export const STREAM_REFUSALS = {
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
    // In a meeting the menu is at the bottom, and in the desktop app the top right has another one.
    body: CHOOSE_WORKSPACE_TEXT.replace(
      MENU,
      getDesktopBridge() ? "Open “Workspace” at the top" : "Open the menu",
    ),
  },
  drm_required: {
    title: "DRM required",
    body: "Your organization requires DRM. Present a buffered file or a buffered screen with DRM turned on.",
    refusesSwitch: "protection",
  },
  forensic_required: {
    title: "Forensic watermarking required",
    body: "Your organization requires forensic watermarking, which only works for real-time presentations. Choose a file set to Never buffer, an app window or Premiere.",
    refusesSwitch: "protection",
  },
  drm_unsupported_for_source: {
    title: "DRM isn't available for this source",
    body: "DRM protects buffered files and buffered screenshare only. Turn DRM off or choose one of those sources.",
    refusesSwitch: "protection",
  },
  drm_unavailable_for_file: {
    title: "DRM isn't available for this file",
    body: "This file can't be presented with DRM. Turn DRM off or re-upload it.",
    refusesSwitch: "protection",
  },
  forensic_unsupported_for_source: {
    title: "Forensic watermarking isn't available for this source",
    body: "Forensic watermarking protects real-time streams only. Turn it off or present without buffering.",
    refusesSwitch: "protection",
  },
  drm_forensic_exclusive: {
    title: "Choose one protection",
    body: "DRM and forensic watermarking can't both be on for one presentation. Turn one off and try again.",
    refusesSwitch: "protection",
  },
  forensic_stream_live: {
    title: "Can't switch to a buffered file",
    body: "This presentation is watermarked. Stop it and present again to switch to a buffered file.",
    refusesSwitch: "protection",
  },
  no_playable_segments: {
    title: "This file isn't ready",
    body: "This file has no playable video yet. Wait for it to finish buffering, or choose another file.",
    refusesSwitch: "file",
  },
  drm_not_applied: {
    title: "This presentation can't be protected with DRM",
    body: NOTHING_SHOWN_TEXT,
  },
  forensic_not_applied: {
    title: "This presentation can't be watermarked",
    body: NOTHING_SHOWN_TEXT,
  },
  guest_access_disabled: {
    title: "Sign in to watch",
    body: "This presentation is not available to guest viewers, please sign in to watch it.",
    blocks: "guest_access",
  },
  forensic_guest_blocked: {
    title: "Sign in to watch",
    body: "This presentation is protected with forensic watermarking and requires signing in.",
    blocks: "forensic_guest",
  },
  drm_check_failed: UNVERIFIED,
  forensic_unavailable: UNVERIFIED,
  /** Found by the viewer's own page. */
  hardware_drm_unsupported: {
    title: "",
    body: "To view this protected presentation, please switch to Safari on Mac, or Chrome or Edge on Windows.",
    blocks: "hardware_drm_unsupported",
  },
} as const satisfies Record<string, StreamRefusal>;

export type StreamRefusalCode = keyof typeof STREAM_REFUSALS;
export type WatchBlockReason = Extract<
  (typeof STREAM_REFUSALS)[StreamRefusalCode],
  { blocks: string }
>["blocks"];

/** Undefined for a code that a newer service has brought. */
export const streamRefusalOf = (
  code: string | null | undefined,
): (StreamRefusal & { blocks?: WatchBlockReason }) | undefined =>
  code && Object.hasOwn(STREAM_REFUSALS, code) ? STREAM_REFUSALS[code as StreamRefusalCode] : undefined;
