import type { AxiosRequestConfig } from "axios";
import { apiPath } from "./apiPath";
import { apiClient } from "./client";
import { isForbiddenOrNotFound } from "./errors";
import type {
  ByoS3Config,
  ByoS3ConfigRecord,
  ByoS3Policies,
  ByoS3Setup,
  ByoS3TestResult,
  FeatureDefaults,
  InvitationPreview,
  MemberList,
  NewInvitation,
  NewWorkspace,
  PersonalUsage,
  SsoDomain,
  SsoDomainChange,
  SsoDomainPreview,
  TransferPoint,
  UsageRange,
  WorkspaceListEntry,
  WorkspaceRecord,
  WorkspaceSettingsChange,
  WorkspaceUsage,
} from "./types";

const PERSONAL_WORKSPACE: WorkspaceRecord = { type: "personal", slug: "me", organization: null };

async function get<Answer>(path: string, options?: AxiosRequestConfig): Promise<Answer> {
  return (await apiClient.get<Answer>(path, options)).data;
}

async function post<Answer>(path: string, body?: unknown, options?: AxiosRequestConfig): Promise<Answer> {
  return (await apiClient.post<Answer>(path, body, options)).data;
}

export const workspacesApi = {
  listWorkspaces: () => get<WorkspaceListEntry[]>("/workspaces"),

  async getWorkspace(slug: string): Promise<WorkspaceRecord> {
    try {
      return await get<WorkspaceRecord>(apiPath`/workspaces/${slug}`);
    } catch (error) {
      if (slug === PERSONAL_WORKSPACE.slug && isForbiddenOrNotFound(error)) return PERSONAL_WORKSPACE;
      throw error;
    }
  },

  create: (workspace: NewWorkspace) => post<WorkspaceListEntry>("/workspaces", workspace),

  updateSettings: async (slug: string, settings: WorkspaceSettingsChange) =>
    (await apiClient.patch<WorkspaceRecord>(apiPath`/workspaces/${slug}`, settings)).data,

  async downloadAuditLog(slug: string): Promise<{ blob: Blob; filename: string }> {
    const answer = await apiClient.get<Blob>(apiPath`/workspaces/${slug}/audit-log/export`, {
      responseType: "blob",
    });
    const disposition = String(answer.headers["content-disposition"] ?? "");
    const filename = /filename="?([^";]+)/i.exec(disposition)?.[1]?.trim();
    return { blob: answer.data, filename: filename || `audit-log-${slug}.zip` };
  },

  listMembers: async (slug: string) => get<MemberList>(apiPath`/workspaces/${slug}/members`),

  setPortalRole: async (slug: string, userId: string, role: string, granted: boolean) =>
    (
      await apiClient.put<unknown>(apiPath`/workspaces/${slug}/members/${userId}/portal-roles/${role}`, {
        granted,
      })
    ).data,
  removeMember: async (slug: string, userId: string) =>
    (await apiClient.delete<unknown>(apiPath`/workspaces/${slug}/members/${userId}`)).data,
  blockMember: async (slug: string, userId: string) =>
    post<unknown>(apiPath`/workspaces/${slug}/members/${userId}/block`, {}),
  unblockMember: async (slug: string, userId: string) =>
    post<unknown>(apiPath`/workspaces/${slug}/members/${userId}/unblock`, {}),

  invite: async (slug: string, invitation: NewInvitation) =>
    post<unknown>(apiPath`/workspaces/${slug}/invitations`, invitation),
  resendInvite: async (slug: string, invitationId: string) =>
    post<unknown>(apiPath`/workspaces/${slug}/invitations/${invitationId}/resend`, {}),
  revokeInvite: async (slug: string, invitationId: string) =>
    (await apiClient.delete<unknown>(apiPath`/workspaces/${slug}/invitations/${invitationId}`)).data,

  listSsoDomains: async (slug: string) => get<SsoDomain[]>(apiPath`/workspaces/${slug}/sso/domains`),
  previewSsoDomain: async (slug: string, domain: string) =>
    get<SsoDomainPreview>(apiPath`/workspaces/${slug}/sso/domains/preview`, { params: { domain } }),
  addSsoDomain: async (slug: string, domain: { domain: string }) =>
    post<SsoDomain>(apiPath`/workspaces/${slug}/sso/domains`, domain),
  verifySsoDomain: async (slug: string, domainId: string) =>
    post<SsoDomain>(apiPath`/workspaces/${slug}/sso/domains/${domainId}/verify`),
  updateSsoDomain: async (slug: string, domainId: string, changes: SsoDomainChange) =>
    (await apiClient.patch<SsoDomain>(apiPath`/workspaces/${slug}/sso/domains/${domainId}`, changes)).data,
  removeSsoDomain: async (slug: string, domainId: string) =>
    (await apiClient.delete<unknown>(apiPath`/workspaces/${slug}/sso/domains/${domainId}`)).data,
  startSsoSelfService: async (slug: string, domain: string) =>
    post<{ url: string }>(apiPath`/workspaces/${slug}/sso/self-service/start`, undefined, {
      params: { domain },
    }),
  claimSsoSelfServiceDomain: async (slug: string, domain: string) =>
    post<SsoDomain>(apiPath`/workspaces/${slug}/sso/self-service/claim`, undefined, { params: { domain } }),

  getUsage: async (slug: string, range: UsageRange) =>
    get<WorkspaceUsage>(apiPath`/workspaces/${slug}/usage`, { params: { range } }),
  getDataTransferred: async (slug: string, range: UsageRange = "7d") =>
    get<{ points: TransferPoint[] }>(apiPath`/workspaces/${slug}/usage/data-transferred`, {
      params: { range },
    }),
  getMemberUsage: async (slug: string, cycle = "current") =>
    get<PersonalUsage>(apiPath`/workspaces/${slug}/usage/me`, { params: { cycle } }),

  getByoS3Config: async (slug: string) => get<ByoS3ConfigRecord>(apiPath`/workspaces/${slug}/byos3`),
  setupByoS3: async (slug: string, setup: ByoS3Setup) =>
    post<ByoS3Policies>(apiPath`/workspaces/${slug}/byos3/setup`, setup),
  saveByoS3Config: async (slug: string, config: ByoS3Config) =>
    (await apiClient.put<ByoS3ConfigRecord>(apiPath`/workspaces/${slug}/byos3`, config)).data,
  disconnectByoS3: async (slug: string) =>
    (await apiClient.delete<unknown>(apiPath`/workspaces/${slug}/byos3`)).data,
  testByoS3: async (slug: string) => post<ByoS3TestResult>(apiPath`/workspaces/${slug}/byos3/test`),

  getFeatureDefaults: async (slug: string) =>
    get<FeatureDefaults>(apiPath`/workspaces/${slug}/feature-defaults`),
  saveFeatureDefaults: async (slug: string, defaults: FeatureDefaults) =>
    (await apiClient.put<unknown>(apiPath`/workspaces/${slug}/feature-defaults`, defaults)).data,
  getEffectiveFeatureDefaults: async (slug: string) =>
    get<FeatureDefaults>(apiPath`/workspaces/${slug}/feature-defaults/effective`),

  previewInvite: async (token: string) => get<InvitationPreview>(apiPath`/workspaces/invitations/${token}`),
  acceptInvite: async (token: string) => post<unknown>(apiPath`/workspaces/invitations/${token}/accept`, {}),
};
