import { apiPath } from "./apiPath";
import { apiClient } from "./client";
import { keepAliveTransport } from "./keepAliveTransport";
import type {
  ForensicWatermark,
  MeetingParticipants,
  ParticipantFilter,
  ParticipantPermissionConfig,
  ParticipantPermissions,
  PublisherSeat,
  PublisherSeatLock,
} from "./types";

/** Shorter than the start button's timeout: a later response would put a presenter on air who has given up. */
const SEAT_LOCK_TIMEOUT_MS = 15_000;

export const meetingApi = {
  /** Sign-out forgets the bearer first and hands it over here, so that the service knows who leaves. */
  async disconnect(roomId?: string | null, credentials?: Record<string, string>): Promise<void> {
    await apiClient.post("/meeting/disconnect", roomId ? { roomId } : {}, { headers: credentials });
  },

  async lockPublisherSeat(lock: PublisherSeatLock): Promise<PublisherSeat> {
    const { drmHardware, organizationId, workspaceSlug, confirmCrossWorkspaceSupersede, ...request } = lock;
    const body = {
      ...request,
      drmHardware: drmHardware ?? false,
      ...(organizationId && { organizationId }),
      ...(workspaceSlug && { workspaceSlug }),
      ...(confirmCrossWorkspaceSupersede && { confirmCrossWorkspaceSupersede: true }),
    };
    const limit = { timeout: SEAT_LOCK_TIMEOUT_MS };
    const { data } = await apiClient.post<PublisherSeat>("/meeting/lock-publisher-seat", body, limit);
    return data;
  },

  async releasePublisherSeat(keepAlive = false, socketId?: string, expectedRoomId?: string): Promise<void> {
    const body =
      socketId || expectedRoomId
        ? { ...(socketId && { socketId }), ...(expectedRoomId && { expectedRoomId }) }
        : undefined;
    await apiClient.post("/meeting/release-publisher-seat", body, keepAlive ? keepAliveTransport : undefined);
  },

  async getParticipants(meetingId: string, filter: ParticipantFilter = {}): Promise<MeetingParticipants> {
    const params = {
      pType: filter.pType || undefined,
      search: filter.search || undefined,
      limit: filter.limit ?? undefined,
      offset: filter.offset ?? undefined,
    };
    return (await apiClient.get<MeetingParticipants>(apiPath`/meeting/${meetingId}/participants`, { params }))
      .data;
  },

  getParticipantPermissionConfig: async (meetingId: string) =>
    (
      await apiClient.get<ParticipantPermissionConfig>(
        apiPath`/meeting/${meetingId}/participants/permissions-config`,
      )
    ).data,

  async updateParticipantPermissionConfig(
    meetingId: string,
    config: ParticipantPermissionConfig,
  ): Promise<void> {
    await apiClient.put(apiPath`/meeting/${meetingId}/participants/permissions-config`, config);
  },

  async updateSingleParticipantPermissions(
    meetingId: string,
    participantId: string,
    permissions: Partial<ParticipantPermissions>,
  ): Promise<void> {
    await apiClient.put(
      apiPath`/meeting/${meetingId}/participants/${participantId}/permissions`,
      permissions,
    );
  },

  getPermissionsMe: async (meetingId: string, zoomContext?: string) =>
    (
      await apiClient.get<ParticipantPermissions>(apiPath`/meeting/${meetingId}/permissions/me`, {
        params: { zoomContext: zoomContext || undefined },
      })
    ).data,

  getParticipantPermissions: async (meetingId: string, participantId: string) =>
    (
      await apiClient.get<ParticipantPermissions>(
        apiPath`/meeting/${meetingId}/participants/${participantId}/permissions`,
      )
    ).data,

  getForensicWatermarks: async (meetingId: string) =>
    (await apiClient.get<{ watermarks: ForensicWatermark[] }>(apiPath`/meeting/${meetingId}/watermarks`))
      .data,
};
