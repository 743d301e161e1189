import { z } from "zod";

// What a presenter's page and the service tell each other about the presenter's own stream.

const roomId = z.string().regex(/^\d+$/);
const hdr = {
  colorTransfer: z.enum(["hlg", "pq"]).nullish(),
  hdrPeakNits: z.number().nullish(),
};

/** From a presenter's page, some of them on behalf of the desktop process. */
export const publishingRequests = {
  "publisher-ready": z.object({ sourceType: z.enum(["desktop", "meeting-room"]).optional(), ...hdr }),
  "publisher-heartbeat": z.object({}),
  "publisher-source-update": z.object({ ...hdr, mediaInfo: z.looseObject({}).nullish() }),
  "switch-source": z.object({ sourceType: z.string().optional() }),
  "update-watermark": z.object({
    roomId,
    text: z.string(),
    positionX: z.number(),
    positionY: z.number(),
    size: z.enum(["small", "medium", "large"]),
  }),
  /** The state of a file that is presented in real time, or word that there is none any more. */
  "webrtc-playback-state": z.looseObject({
    roomId,
    cleared: z.boolean().optional(),
    currentTime: z.number().optional(),
    duration: z.number().optional(),
    isPlaying: z.boolean().optional(),
    isLooping: z.boolean().optional(),
    sourceType: z.string().optional(),
    updatedAt: z.number().optional(),
    fileId: z.string().optional(),
    persistOnly: z.boolean().optional(),
  }),
  "set-desktop-workspace": z.object({ workspaceSlug: z.string() }),
} as const;

export const MeetingWithRole = z.looseObject({
  meetingId: z.string(),
  permissionRole: z.enum(["admin", "viewer"]).optional(),
});

/** From the service, to the presenter. What all of a meeting hears stands with the streams. */
export const publishingNotices = {
  "publisher-ready-failed": z.object({ roomId: roomId.nullish(), reason: z.string().default("") }),
  "meeting-permissions-update": z.union([
    z.array(MeetingWithRole),
    z.object({ meetingWithRoles: z.array(MeetingWithRole).nullish() }),
  ]),
  /** Where a meeting of this account is open; "unknown" when it no longer is. */
  "platform-update": z.object({ platform: z.string(), meetingId: z.string() }),
} as const;

export type MeetingWithRole = z.infer<typeof MeetingWithRole>;
export type PublishingRequests = {
  [Event in keyof typeof publishingRequests]: z.infer<(typeof publishingRequests)[Event]>;
};
export type PublishingNotices = {
  [Event in keyof typeof publishingNotices]: z.infer<(typeof publishingNotices)[Event]>;
};
