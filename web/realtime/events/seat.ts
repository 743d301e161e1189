import * as z from "zod/mini";
import { listOf, optional, withDefault } from "../../lib/schemaFields";

const MeetingWithRole = z.looseObject({
  meetingId: z.string(),
  permissionRole: optional(z.enum(["admin", "viewer"])),
  canPresent: optional(z.boolean()),
});

/** Events between a presenter's console and the service about the seat and the meetings it reaches. */
export const seatEvents = {
  toService: {
    "set-desktop-workspace": z.object({ workspaceSlug: z.string() }),
  },
  toPage: {
    /** The presentation never began, or its seat is gone. */
    "publisher-ready-failed": z.object({
      roomId: optional(z.string()),
      reason: withDefault(z.string(), ""),
    }),
    "meeting-permissions-update": z.union([
      listOf(MeetingWithRole),
      z.object({ meetingWithRoles: optional(listOf(MeetingWithRole)) }),
    ]),
    /** Where a meeting of this account is open; "unknown" when it no longer is. */
    "platform-update": z.object({ platform: z.string(), meetingId: withDefault(z.string(), "") }),
  },
};

export type MeetingWithRole = z.output<typeof MeetingWithRole>;
