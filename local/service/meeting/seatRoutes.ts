import type { FastifyInstance } from "fastify";
import { z } from "zod";
import type { PublisherSeat } from "../../../web/api/meetingApi";
import { DamType, StreamMode } from "../../../web/stores/vocabulary";
import { callerOf, requireUser } from "../core/callerOf";
import { readInput } from "../core/readInput";
import { notFound, Refusal } from "../core/refusal";
import type { FileRef } from "../media/presentableFiles";
import type { Service } from "../service";
import { PERSONAL_SLUG } from "../workspaces/workspaces";
import { protectionRefusal } from "./protectionRules";

const LockInput = z.strictObject({
  streamType: z.enum(Object.values(StreamMode)).nullish(),
  damOptions: z
    .strictObject({
      damType: z.enum(DamType),
      assetId: z.string(),
      metadataDuration: z.number().nonnegative().optional().catch(undefined),
      playbackState: z.strictObject({ action: z.string(), videoTime: z.number().nonnegative() }).optional(),
    })
    .nullish(),
  mirisOptions: z
    .strictObject({ assetId: z.string(), sharedOrientationControl: z.boolean().optional() })
    .nullish(),
  sourceType: z.string().nullish(),
  source: z.enum(["desktop", "meeting-room"]),
  forensicWatermarkEnabled: z.boolean().default(false),
  drmEnabled: z.boolean().nullish(),
  drmHardware: z.boolean().nullish(),
  organizationId: z.string().nullish(),
  workspaceSlug: z.string().nullish(),
  confirmCrossWorkspaceSupersede: z.boolean().optional(),
});
const ReleaseInput = z.strictObject({
  socketId: z.string().nullish(),
  expectedRoomId: z.coerce.string().nullish(),
});
const PresentCheckInput = z.strictObject({
  damType: z.string(),
  assetId: z.string(),
  drmEnabled: z.boolean().optional(),
  forensicWatermarkEnabled: z.boolean().optional(),
  organizationId: z.string().nullish(),
  workspaceSlug: z.string().nullish(),
});

export function seatRoutes(app: FastifyInstance, { sessions, workspaces, meetings, files }: Service) {
  const { seats, consoles } = meetings;

  const isPlainFile = (userId: string, organizationId: string | null, ref: FileRef) => {
    const file = files.find({ userId, organizationId }, ref);
    // It would go out without the protection of the workspace in which it was added.
    if (!file && files.find({ userId }, ref)) throw notFound("This workspace has no such file.");
    return file !== undefined && !file.media.drmProtected;
  };

  /** The workspace a presentation belongs to; undefined for the personal one. */
  const workspaceFor = (
    userId: string,
    { organizationId, workspaceSlug }: { organizationId?: string | null; workspaceSlug?: string | null },
  ) => {
    const slug = organizationId
      ? (workspaces.byId(organizationId)?.slug ?? organizationId)
      : workspaceSlug || PERSONAL_SLUG;
    if (
      !organizationId &&
      !workspaceSlug &&
      workspaces.listFor(userId).some(({ type, status }) => type === "org" && status === "active")
    ) {
      throw new Refusal(403, "org_selection_required", "You can present under more than one workspace.");
    }
    if (slug === PERSONAL_SLUG) return undefined;
    const workspace = workspaces.bySlug(slug);
    if (!workspace || !workspaces.membershipOf(workspace, userId)) {
      throw new Refusal(403, "not_org_member", "You're not a member of this workspace.");
    }
    if (workspace.status === "pending_setup") {
      throw new Refusal(
        403,
        "org_pending_setup",
        "Your workspace needs to be set up before you can present.",
      );
    }
    return workspace;
  };

  app.post("/api/v1/meeting/lock-publisher-seat", async (request): Promise<PublisherSeat> => {
    const { id } = requireUser(sessions, request);
    const wish = readInput(LockInput, request.body);
    const streamType = wish.streamType ?? StreamMode.WebRTC;
    const workspace = workspaceFor(id, wish);
    const { id: organizationId = null, slug: workspaceSlug = PERSONAL_SLUG } = workspace ?? {};
    const file = wish.damOptions ?? undefined;
    const isPlain = file !== undefined && isPlainFile(id, organizationId, file);
    // A channel's protection was settled when it was claimed, and the request says nothing about it.
    const drmEnabled = file?.damType === DamType.MEDIAPACKAGE ? !isPlain : (wish.drmEnabled ?? false);

    const code = protectionRefusal(
      {
        streamType,
        damType: file?.damType,
        isPlainFile: isPlain,
        drmEnabled,
        forensicWatermarkEnabled: wish.forensicWatermarkEnabled,
      },
      workspace?.defaults ?? {},
    );
    if (code) throw new Refusal(403, code, "The workspace's protection rules refuse this presentation.");

    const held = seats.get(id);
    if (held && held.workspaceSlug !== workspaceSlug && !wish.confirmCrossWorkspaceSupersede) {
      throw new Refusal(409, "CROSS_WORKSPACE_STREAM_ACTIVE", "You present in another workspace.", {
        currentWorkspaceSlug: held.workspaceSlug,
      });
    }
    const seat = await seats.take({
      userId: id,
      workspaceSlug,
      organizationId,
      streamType,
      sourceType: wish.sourceType ?? undefined,
      source: wish.source,
      drmEnabled,
      drmHardware: wish.drmHardware === true || workspace?.defaults.drmDefault === "hardware_always",
      forensicWatermarkEnabled: wish.forensicWatermarkEnabled,
      damOptions: file,
      mirisOptions: wish.mirisOptions ?? undefined,
    });
    return {
      video_room_id: seat.roomId,
      pin: seat.pin,
      server: seat.server,
      ...(seat.ingest && { stream_id: seat.ingest.streamId, whip_token: seat.ingest.token }),
      meetingWithRoles: consoles.meetingsWithRole(id),
      forensic_watermark_enabled: seat.forensicWatermarkEnabled,
      drm_effective: seat.drmEnabled,
    };
  });

  app.post("/api/v1/meeting/release-publisher-seat", async (request) => {
    const { id } = requireUser(sessions, request);
    const { expectedRoomId: roomId, socketId: connectionId } = readInput(ReleaseInput, request.body);
    const refusal = seats.release(id, { roomId, connectionId });
    if (refusal === "free") throw notFound("You hold no publisher's seat.");
    if (refusal) throw new Refusal(403, "not_seat_holder", "This seat belongs to a newer presentation.");
    return { success: true };
  });

  app.post("/api/v1/meeting/disconnect", async (request) => {
    const { roomId } = readInput(z.strictObject({ roomId: z.coerce.string().optional() }), request.body);
    const caller = callerOf(sessions, request);
    const seat = caller && seats.get(caller.id);
    if (seat && (!roomId || roomId === seat.roomId)) {
      seats.end(seat, { reason: "superseded", cause: "meeting-disconnected" });
    }
    return { success: true };
  });

  app.post("/api/v1/dam/present-check", async (request) => {
    const { id } = requireUser(sessions, request);
    const wish = readInput(PresentCheckInput, request.body);
    try {
      const workspace = workspaceFor(id, wish);
      const code = protectionRefusal(
        { ...wish, streamType: StreamMode.DAM, isPlainFile: isPlainFile(id, workspace?.id ?? null, wish) },
        workspace?.defaults ?? {},
      );
      return code ? { allowed: false, code } : { allowed: true };
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      return { allowed: false, code: error.code };
    }
  });
}
