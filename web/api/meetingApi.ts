import type { DamType, StreamMode } from "../stores/vocabulary";
import { apiPath } from "./apiPath";
import { apiClient } from "./client";
import { getJson, postJson } from "./jsonRequests";
import { given, listOf, type Reader, record } from "./readJson";

export interface DamSeatOptions {
  damType: DamType;
  assetId: string;
  metadataDuration?: number;
  playbackState?: { action: string; videoTime: number };
}

export interface MirisSeatOptions {
  assetId: string;
  sharedOrientationControl?: boolean;
}

export type SeatSource = "desktop" | "meeting-room";

/** The request for the publisher's seat. */
export interface PublisherSeatLock {
  /** Absent for a presentation that the desktop engine sends. */
  streamType?: StreamMode;
  damOptions?: DamSeatOptions;
  mirisOptions?: MirisSeatOptions;
  sourceType?: string;
  source: SeatSource;
  forensicWatermarkEnabled: boolean;
  drmEnabled?: boolean;
  drmHardware?: boolean;
  organizationId?: string | null;
  workspaceSlug?: string | null;
  /** Only after the presenter agreed to stop a stream of the same account in another workspace. */
  confirmCrossWorkspaceSupersede?: true;
}

export interface SeatServer {
  /** The media gateway's WebSocket URL. */
  wsUrl: string;
  ipPublic?: string;
  [field: string]: unknown;
}

export interface PublisherSeat {
  video_room_id: number | string;
  pin?: number | string;
  server: SeatServer;
  meetingWithRoles: { meetingId: string; [field: string]: unknown }[];
  stream_id?: string;
  whip_token?: string;
  forensic_watermark_enabled?: boolean;
  drm_effective?: boolean;
}

export interface ParticipantFilter {
  pType?: string;
  search?: string;
  limit?: number | null;
  offset?: number | null;
}

/** A presenter or viewer. Only a permission that is true counts as granted. */
export interface ListedParticipant {
  id: string;
  name?: string | null;
  email?: string | null;
  permissionRole?: string | null;
  canPresent?: boolean | null;
  canPinStream?: boolean | null;
  canDraw?: boolean | null;
  isGuest?: boolean;
  region?: string | null;
  servers?: { region?: string | null }[] | null;
  operatingSystem?: string | null;
  deviceType?: string | null;
  streamType?: string | null;
}

/** Somebody in the host's meeting who has not joined the presentation yet. */
export interface AwaitingParticipant {
  participantUUID: string;
  screenName: string;
  isGuest?: boolean;
}

export interface PageOf<Entry> {
  data: Entry[];
  total: number;
}

export interface ParticipantsPage {
  viewers: PageOf<ListedParticipant>;
  publishers: PageOf<ListedParticipant>;
  awaiting: PageOf<AwaitingParticipant>;
}

export type AudienceEntry = "everyone" | "admins" | "no-one";

/** For a whole meeting. */
export interface PermissionConfig {
  pinAudience: AudienceEntry[];
  drawAudience: AudienceEntry[];
  presentAudience?: AudienceEntry[];
}

export interface ParticipantPermissions {
  permissionRole: string;
  canPinStream: boolean;
  canDraw: boolean;
  canPresent: boolean;
}

export interface ForensicWatermark {
  /** Base64 or a data URL. */
  content: string;
  contentType?: string;
  expiresAt?: string | number;
  timelineHash?: string;
  providerWatermarkId?: string;
}

/** Shorter than the start button's timeout: a later response would put a presenter on air who has given up. */
const SEAT_LOCK_TIMEOUT_MS = 15_000;

const readSeat = record<PublisherSeat>({ video_room_id: given });
const readPermissions = record<ParticipantPermissions>({ permissionRole: given });
const pageOf = <Entry>(entry: Reader<Entry>) => record<PageOf<Entry>>({ data: listOf(entry), total: given });
const readListed = pageOf(record<ListedParticipant>({ id: given }));
const readParticipants = record<ParticipantsPage>({
  viewers: readListed,
  publishers: readListed,
  awaiting: pageOf(record<AwaitingParticipant>({ participantUUID: given, screenName: given })),
});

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
    const options = { timeout: SEAT_LOCK_TIMEOUT_MS, isRepeated: true, isPersonal: !organizationId };
    return postJson("/meeting/lock-publisher-seat", body, readSeat, options);
  },

  async releasePublisherSeat(keepAlive = false, socketId?: string, expectedRoomId?: string): Promise<void> {
    const body =
      socketId || expectedRoomId
        ? { ...(socketId && { socketId }), ...(expectedRoomId && { expectedRoomId }) }
        : undefined;
    await apiClient.post("/meeting/release-publisher-seat", body, {
      keepalive: keepAlive,
      isRepeated: true,
    });
  },

  async getParticipants(meetingId: string, filter: ParticipantFilter = {}): Promise<ParticipantsPage> {
    const params = {
      pType: filter.pType || undefined,
      search: filter.search || undefined,
      limit: filter.limit ?? undefined,
      offset: filter.offset ?? undefined,
    };
    return getJson(apiPath`/meeting/${meetingId}/participants`, readParticipants, { params });
  },

  getParticipantPermissionConfig: async (meetingId: string) =>
    getJson(
      apiPath`/meeting/${meetingId}/participants/permissions-config`,
      record<PermissionConfig>({ pinAudience: listOf(given), drawAudience: listOf(given) }),
    ),

  async updateParticipantPermissionConfig(meetingId: string, config: PermissionConfig): Promise<void> {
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
    getJson(apiPath`/meeting/${meetingId}/permissions/me`, readPermissions, {
      params: { zoomContext: zoomContext || undefined },
    }),

  getParticipantPermissions: async (meetingId: string, participantId: string) =>
    getJson(apiPath`/meeting/${meetingId}/participants/${participantId}/permissions`, readPermissions),

  getForensicWatermarks: async (meetingId: string) =>
    getJson(apiPath`/meeting/${meetingId}/watermarks`, record<{ watermarks?: ForensicWatermark[] | null }>()),
};
