import * as z from "zod/mini";
import { listOf, optional } from "../../lib/schemaFields";

// Events about a meeting's participants and their permissions.

const permissions = {
  permissionRole: optional(z.enum(["admin", "viewer"])),
  canPinStream: optional(z.boolean()),
  canDraw: optional(z.boolean()),
  canPresent: optional(z.boolean()),
};

export const PermissionEntry = z.object({ id: z.string(), ...permissions });

export const JoinedParticipant = z.looseObject({
  id: z.string(),
  name: optional(z.string()),
  ...permissions,
  isGuest: optional(z.boolean()),
  region: optional(z.string()),
  operatingSystem: optional(z.string()),
  deviceType: optional(z.string()),
  streamType: optional(z.string()),
  /** In the host meeting, such as Zoom's; joins the record to the person who was awaited. */
  platformUserId: optional(z.string()),
});

export const participantEvents = {
  toService: {
    "set-workspace": z.object({ workspaceSlug: z.string() }),
    "update-platform-user-id": z.object({ platformUserId: z.string() }),
  },
  toPage: {
    "meeting-joined": z.unknown(),
    /** `seq` grows by one with each of a meeting's updates, so that a page notices a missing one. */
    "permissions-update": z.object({
      seq: optional(z.number()),
      publishers: optional(listOf(PermissionEntry)),
      viewers: optional(listOf(PermissionEntry)),
    }),
    /** Small meetings name who came and went; large ones only say how many there are. */
    "participants-batch": z.object({
      joined: optional(listOf(JoinedParticipant)),
      left: optional(listOf(z.object({ participantId: z.string() }))),
      count: optional(z.number()),
      awaitingCount: optional(z.number()),
      changed: optional(z.boolean()),
    }),
  },
};

export type PermissionEntry = z.output<typeof PermissionEntry>;
export type JoinedParticipant = z.output<typeof JoinedParticipant>;
