import * as z from "zod/mini";
import { optional, withDefault } from "../../lib/schemaFields";

const meetingId = optional(z.string());
const Handoff = z.object({ id: z.string(), meetingId });
const OfMeeting = z.object({ meetingId });

/** Sent by one window, and relayed by the service to the other windows of the same account. */
const relayed = {
  /** The detached window has a capture that can be presented. */
  "screenshare-capture-ready": z.extend(Handoff, {
    label: optional(z.string()),
    hasAudio: withDefault(z.boolean(), false),
    restore: optional(z.boolean()),
    /** What the start of its share asks. The meeting's page shows it, since the presenter looks there. */
    question: optional(z.object({ title: z.string(), text: z.string(), confirmLabel: z.string() })),
  }),
  "screenshare-capture-released": z.extend(Handoff, { reason: optional(z.string()) }),
  "screenshare-publish": z.extend(Handoff, {
    /** The text of the question that the presenter has agreed to, or "". An older page can't show any, and leaves it out. */
    agreedTo: optional(z.string()),
    /** The meeting's page presents something, whose place the share takes. */
    isReplacement: optional(z.boolean()),
    /** The switches of the meeting's page. After its reload they can differ from those that the window was opened with. */
    protection: optional(z.object({ drm: z.boolean(), hardwareDrm: z.boolean(), forensic: z.boolean() })),
  }),
  "screenshare-release": z.extend(Handoff, {
    /** The presenter has declined what the start asked, and may start again. */
    isDeclined: optional(z.boolean()),
  }),
  "screenshare-protection-changed": OfMeeting,
  "meeting-alive": OfMeeting,
};

/** Events between a meeting and the detached window that captures the screen for it. */
export const screenshareEvents = {
  toService: {
    ...relayed,
    /** From the meeting, without a payload: it is about to open a detached window. */
    "register-popup": z.object({}),
    /** From the detached window. */
    "register-screenshare-popup": OfMeeting,
    "close-popups": OfMeeting,
  },
  toPage: {
    ...relayed,
    /** The meeting has closed. It may be back in a moment, after a reload. */
    "close-all-popups": OfMeeting,
  },
};

export type RelayedScreenshareEvent = keyof typeof relayed;
export const RELAYED_SCREENSHARE_EVENTS = Object.keys(relayed) as RelayedScreenshareEvent[];
