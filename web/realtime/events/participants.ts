import { z } from "zod";

// Events about a meeting's participants and their permissions.

export const PermissionEntry = z.object({
  id: z.string(),
  permissionRole: z.enum(["admin", "viewer"]).optional(),
  canPinStream: z.boolean().optional(),
  canDraw: z.boolean().optional(),
  canPresent: z.boolean().optional(),
});

export const JoinedParticipant = z.looseObject({
  id: z.string(),
  name: z.string().optional(),
  permissionRole: z.enum(["admin", "viewer"]).optional(),
  canPinStream: z.boolean().optional(),
  canDraw: z.boolean().optional(),
  canPresent: z.boolean().optional(),
  isGuest: z.boolean().optional(),
  region: z.string().nullish(),
  operatingSystem: z.string().nullish(),
  deviceType: z.string().nullish(),
  streamType: z.string().nullish(),
  /** In the host meeting, such as Zoom's; joins the record to the person who was awaited. */
  platformUserId: z.string().nullish(),
});

export const participantEvents = {
  toService: {
    "set-workspace": z.object({ workspaceSlug: z.string() }),
    "update-platform-user-id": z.object({ platformUserId: z.string() }),
  },
  toPage: {
    "meeting-joined": z.looseObject({}),
    /** `seq` grows by one with each of a meeting's updates, so that a page notices a missing one. */
    "permissions-update": z.object({
      seq: z.number().optional(),
      publishers: z.array(PermissionEntry).optional(),
      viewers: z.array(PermissionEntry).optional(),
    }),
    /** Small meetings name who came and went; large ones only say how many there are. */
    "participants-batch": z.object({
      joined: z.array(JoinedParticipant).optional(),
      left: z.array(z.object({ participantId: z.string() })).optional(),
      count: z.number().optional(),
      awaitingCount: z.number().optional(),
      changed: z.boolean().optional(),
    }),
  },
};

export type PermissionEntry = z.infer<typeof PermissionEntry>;
export type JoinedParticipant = z.infer<typeof JoinedParticipant>;
