import type { ProviderSetting } from "../stores/cloudProviders";
import { apiPath } from "./apiPath";
import { apiClient } from "./client";
import { isForbiddenOrNotFound } from "./errors";
import { getJson, postJson } from "./jsonRequests";
import { given, listOf, record } from "./readJson";
import type { PersonalUsage, ServerFileBufferMode, ServerScreenshareBufferMode } from "./usersApi";

export type WorkspaceType = "personal" | "org";

export interface WorkspaceOrganization {
  id: string;
  name: string;
  slug: string;
  /** "active", "pending_setup" while the owner has not finished its setup, or a newer state. */
  status: string;
  disabledLoginMethods?: string[];
}

export interface WorkspaceListEntry {
  slug: string;
  type: WorkspaceType;
  label: string;
  /** "owner", "admin", "member", or null in the personal workspace. */
  role: string | null;
  status: string;
  canPublish: boolean;
  landing?: string | null;
  organization?: WorkspaceOrganization | null;
}

export interface WorkspaceRecord {
  type: WorkspaceType;
  slug: string;
  organization: WorkspaceOrganization | null;
  membership?: { role: string } | null;
  capabilities?: { canManage?: boolean; portal?: string[]; roles?: string[] } | null;
}

export interface NewWorkspace {
  name: string;
  slug: string;
}

export interface WorkspaceSettingsChange {
  name?: string;
  slug?: string;
  disabledLoginMethods?: string[];
}

export interface WorkspaceMember {
  userId: string;
  email: string;
  name: string;
  role: string;
  portalRoles: string[];
  sso?: boolean;
  lastActiveAt?: string | number | null;
  createdAt: string | number;
  blockedAt?: string | number | null;
}

export interface PendingInvite {
  id: string;
  email: string;
  createdAt: string | number;
  /** When its last mail was sent. */
  sentAt?: string | number;
  /** "pending", or "expired" once the link of its last mail has stopped working. */
  status?: string;
  portalRoles?: string[];
}

export interface MemberList {
  members: WorkspaceMember[];
  pendingInvites: PendingInvite[];
}

export interface NewInvitation {
  email: string;
  role: "admin" | "member";
  portalRoles?: string[];
}

export interface InvitationPreview {
  status: string;
  orgName: string;
  invitedEmail: string;
  inviterName?: string | null;
}

export interface DnsRecord {
  type: string;
  name: string;
  value: string;
}

export interface SsoDomainRecord {
  id: string;
  domain: string;
  status: "pending" | "verified" | "failed";
  lastCheckResult?: string | null;
  enforced: boolean;
  autoJoin: boolean;
  record?: DnsRecord | null;
}

export type SsoDomainPreview = Pick<SsoDomainRecord, "domain" | "record">;
export type SsoDomainChange = Partial<Pick<SsoDomainRecord, "enforced" | "autoJoin">>;

export type UsageRange = "7d" | "30d" | "90d" | "cycle";

export interface TransferPoint {
  date: string;
  uploadBytes: number;
  downloadBytes: number;
}

export interface MemberUsageRow {
  userId: string;
  name: string;
  email: string;
  publisherHours: number;
  dataUpBytes: number;
  dataDownBytes: number;
  sessions: number;
}

export interface WorkspaceUsage {
  totals: {
    publisherHours: number;
    dataUpBytes: number;
    dataDownBytes: number;
    activePublishers: number;
    uniqueParticipants: number;
  };
  hasAnyUsage: boolean;
  publishHoursSeries: { date: string; hours: number }[];
  dataSeries: TransferPoint[];
  members: MemberUsageRow[];
}

export interface ByoS3Setup {
  bucket: string;
  region: string;
  pathPrefix?: string;
}

export interface ByoS3Config extends ByoS3Setup {
  roleArn: string;
}

export interface ByoS3ConfigRecord {
  status: string;
  bucket?: string | null;
  region?: string | null;
  pathPrefix?: string | null;
  roleArn?: string | null;
  externalId?: string | null;
  lastValidatedAt?: string | number | null;
}

export interface ByoS3SetupResult {
  tessavonAccountId: string;
  externalId: string;
  trustPolicy: string;
  permissionsPolicy: string;
  bucketPolicy: string;
}

export interface ByoS3TestResult {
  ok: boolean;
  stages: { key: string; status: string }[];
  failure?: { title: string; detail: string; hint?: string };
}

export type DrmDefault = "off" | "software" | "always" | "hardware" | "hardware_always";
export type ForensicWatermarkDefault = "off" | "on" | "always";
export type GuestAccessDefault = "anyone" | "account" | "sso";

/** A workspace's defaults for new presentations. An absent integration flag counts as true. */
export interface FeatureDefaults extends Partial<Record<ProviderSetting, boolean>> {
  fileBufferDefault?: ServerFileBufferMode;
  screenshareBufferDefault?: ServerScreenshareBufferMode;
  drmDefault?: DrmDefault;
  forensicWatermarkDefault?: ForensicWatermarkDefault;
  guestAccessDefault?: GuestAccessDefault;
  premiereEnabled?: boolean;
  studioEnabled?: boolean;
}

const PERSONAL_WORKSPACE: WorkspaceRecord = { type: "personal", slug: "me", organization: null };

const readListEntry = record<WorkspaceListEntry>({ slug: given, type: given });
const readWorkspace = record<WorkspaceRecord>({ slug: given, type: given });
const readAddedDomain = record<Pick<SsoDomainRecord, "id">>({ id: given });
const readPoints = listOf(record<TransferPoint>({ date: given }));

export const workspacesApi = {
  listWorkspaces: () => getJson("/workspaces", listOf(readListEntry)),

  async getWorkspace(slug: string): Promise<WorkspaceRecord> {
    try {
      return await getJson(apiPath`/workspaces/${slug}`, readWorkspace);
    } catch (error) {
      if (slug === PERSONAL_WORKSPACE.slug && isForbiddenOrNotFound(error)) return PERSONAL_WORKSPACE;
      throw error;
    }
  },

  create: async (workspace: NewWorkspace) => (await apiClient.post("/workspaces", workspace)).data,

  updateSettings: async (slug: string, settings: WorkspaceSettingsChange) =>
    (await apiClient.patch(apiPath`/workspaces/${slug}`, settings)).data,

  async downloadAuditLog(slug: string): Promise<{ blob: Blob; filename: string }> {
    const answer = await apiClient.get(apiPath`/workspaces/${slug}/audit-log/export`, {
      responseType: "blob",
    });
    const disposition = String(answer.headers["content-disposition"] ?? "");
    const filename = /filename="?([^";]+)/i.exec(disposition)?.[1]?.trim();
    return { blob: answer.data as Blob, filename: filename || `audit-log-${slug}.zip` };
  },

  listMembers: async (slug: string) =>
    getJson(
      apiPath`/workspaces/${slug}/members`,
      record<MemberList>({
        members: listOf(record<WorkspaceMember>({ userId: given })),
        pendingInvites: listOf(record<PendingInvite>({ id: given })),
      }),
    ),

  setPortalRole: async (slug: string, userId: string, role: string, granted: boolean) =>
    (
      await apiClient.put(apiPath`/workspaces/${slug}/members/${userId}/portal-roles/${role}`, {
        granted,
      })
    ).data,
  removeMember: async (slug: string, userId: string) =>
    (await apiClient.delete(apiPath`/workspaces/${slug}/members/${userId}`)).data,
  blockMember: async (slug: string, userId: string) =>
    (await apiClient.post(apiPath`/workspaces/${slug}/members/${userId}/block`, {})).data,
  unblockMember: async (slug: string, userId: string) =>
    (await apiClient.post(apiPath`/workspaces/${slug}/members/${userId}/unblock`, {})).data,

  invite: async (slug: string, invitation: NewInvitation) =>
    (await apiClient.post(apiPath`/workspaces/${slug}/invitations`, invitation)).data,
  resendInvite: async (slug: string, invitationId: string) =>
    (await apiClient.post(apiPath`/workspaces/${slug}/invitations/${invitationId}/resend`, {})).data,
  revokeInvite: async (slug: string, invitationId: string) =>
    (await apiClient.delete(apiPath`/workspaces/${slug}/invitations/${invitationId}`)).data,

  listSsoDomains: async (slug: string) =>
    getJson(
      apiPath`/workspaces/${slug}/sso/domains`,
      listOf(record<SsoDomainRecord>({ id: given, domain: given })),
    ),
  previewSsoDomain: async (slug: string, domain: string) =>
    getJson(apiPath`/workspaces/${slug}/sso/domains/preview`, record<SsoDomainPreview>({ domain: given }), {
      params: { domain },
    }),
  addSsoDomain: async (slug: string, domain: { domain: string }) =>
    postJson(apiPath`/workspaces/${slug}/sso/domains`, domain, readAddedDomain),
  verifySsoDomain: async (slug: string, domainId: string) =>
    postJson(
      apiPath`/workspaces/${slug}/sso/domains/${domainId}/verify`,
      undefined,
      record<SsoDomainRecord>({ status: given }),
    ),
  updateSsoDomain: async (slug: string, domainId: string, changes: SsoDomainChange) =>
    (await apiClient.patch(apiPath`/workspaces/${slug}/sso/domains/${domainId}`, changes)).data,
  removeSsoDomain: async (slug: string, domainId: string) =>
    (await apiClient.delete(apiPath`/workspaces/${slug}/sso/domains/${domainId}`)).data,
  startSsoSelfService: async (slug: string, domain: string) =>
    postJson(
      apiPath`/workspaces/${slug}/sso/self-service/start`,
      undefined,
      record<{ url: string }>({ url: given }),
      { params: { domain } },
    ),
  claimSsoSelfServiceDomain: async (slug: string, domain: string) =>
    postJson(apiPath`/workspaces/${slug}/sso/self-service/claim`, undefined, readAddedDomain, {
      params: { domain },
    }),

  getUsage: async (slug: string, range: UsageRange) =>
    getJson(
      apiPath`/workspaces/${slug}/usage`,
      record<WorkspaceUsage>({
        totals: record(),
        publishHoursSeries: listOf(record<{ date: string; hours: number }>({ date: given })),
        dataSeries: readPoints,
        members: listOf(record<MemberUsageRow>({ userId: given })),
      }),
      { params: { range } },
    ),
  getDataTransferred: async (slug: string, range: UsageRange = "7d") =>
    getJson(
      apiPath`/workspaces/${slug}/usage/data-transferred`,
      record<{ points: TransferPoint[] }>({ points: readPoints }),
      { params: { range } },
    ),
  getMemberUsage: async (slug: string, cycle = "current") =>
    getJson(apiPath`/workspaces/${slug}/usage/me`, record<PersonalUsage>(), { params: { cycle } }),

  getByoS3Config: async (slug: string) =>
    getJson(apiPath`/workspaces/${slug}/byos3`, record<ByoS3ConfigRecord>({ status: given })),
  setupByoS3: async (slug: string, setup: ByoS3Setup) =>
    postJson(
      apiPath`/workspaces/${slug}/byos3/setup`,
      setup,
      record<ByoS3SetupResult>({ trustPolicy: given }),
    ),
  saveByoS3Config: async (slug: string, config: ByoS3Config) =>
    (await apiClient.put(apiPath`/workspaces/${slug}/byos3`, config)).data,
  disconnectByoS3: async (slug: string) => (await apiClient.delete(apiPath`/workspaces/${slug}/byos3`)).data,
  testByoS3: async (slug: string) =>
    postJson(
      apiPath`/workspaces/${slug}/byos3/test`,
      undefined,
      record<ByoS3TestResult>({ stages: listOf(record()) }),
    ),

  getFeatureDefaults: async (slug: string) =>
    getJson(apiPath`/workspaces/${slug}/feature-defaults`, record<FeatureDefaults>()),
  saveFeatureDefaults: async (slug: string, defaults: FeatureDefaults) =>
    (await apiClient.put(apiPath`/workspaces/${slug}/feature-defaults`, defaults)).data,
  getEffectiveFeatureDefaults: async (slug: string) =>
    getJson(apiPath`/workspaces/${slug}/feature-defaults/effective`, record<FeatureDefaults>()),

  previewInvite: async (token: string) =>
    getJson(
      apiPath`/workspaces/invitations/${token}`,
      record<InvitationPreview>({ status: given, invitedEmail: given }),
    ),
  /** Returns the joined workspace, if the service names it. */
  acceptInvite: async (token: string) =>
    readWorkspace((await apiClient.post(apiPath`/workspaces/invitations/${token}/accept`, {})).data),
};
