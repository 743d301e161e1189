import { z } from "zod";

const MeetingWithRole = z.looseObject({
  meetingId: z.string(),
  permissionRole: z.enum(["admin", "viewer"]).optional(),
});

/** Events between a presenter's console and the service about the seat and the meetings it reaches. */
export const seatEvents = {
  toService: {
    "set-desktop-workspace": z.object({ workspaceSlug: z.string() }),
  },
  toPage: {
    /** The presentation never began, or its seat is gone. */
    "publisher-ready-failed": z.object({ roomId: z.string().nullish(), reason: z.string().default("") }),
    "meeting-permissions-update": z.union([
      z.array(MeetingWithRole),
      z.object({ meetingWithRoles: z.array(MeetingWithRole).nullish() }),
    ]),
    /** Where a meeting of this account is open; "unknown" when it no longer is. */
    "platform-update": z.object({ platform: z.string(), meetingId: z.string() }),
  },
};

export type MeetingWithRole = z.infer<typeof MeetingWithRole>;
