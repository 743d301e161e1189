import { focusManager, keepPreviousData, useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { useEffect } from "react";
import { isForbiddenOrNotFound } from "../api/errors";
import { usersApi } from "../api/usersApi";
import type { NewInvitation, UsageRange, WorkspaceSettingsChange } from "../api/workspacesApi";
import { workspacesApi } from "../api/workspacesApi";
import { settleConcurrently } from "../lib/settleConcurrently";
import { askAgainMs } from "../stores/queryClient";
import { rememberOrganizations } from "../stores/renamedWorkspaces";
import { PERSONAL_WORKSPACE_SLUG } from "../stores/workspaceState";
import type { LoginMethod } from "./orgAccess";

/** Callers that mount within the fresh time share one request; later ones, or after a change, ask anew. */
export const WORKSPACE_QUERY_TIMES = { staleTime: 30_000, gcTime: 300_000, refetchOnMount: true } as const;

const INVITATIONS_AT_ONCE = 6;

type Slug = string | null | undefined;

const RECORD_RETRIES = 2;
const RULE_RETRIES = 3;

/**
 * For what decides about the protection of a presentation. Only a refusal by the service itself says that there is
 * nothing to apply, and for an organisation only a lasting one. After anything else the page goes on asking, also while
 * it is hidden.
 */
const ruleQuery = (slug: Slug, retries = RULE_RETRIES) => ({
  retry: (failures: number, error: Error) =>
    failures < retries && !(slug === PERSONAL_WORKSPACE_SLUG && isForbiddenOrNotFound(error)),
  refetchInterval: ({ state }: { state: { error: Error | null; errorUpdatedAt: number } }) =>
    state.error !== null && !isForbiddenOrNotFound(state.error) && askAgainMs(state),
  refetchIntervalInBackground: true,
});

/** The part of the cache that holds everything of one workspace. */
export const workspaceKey = (slug: Slug) => ["organization", slug] as const;

async function listWorkspaces() {
  const list = await workspacesApi.listWorkspaces();
  rememberOrganizations(list);
  return list;
}

export function useWorkspaces(enabled = true) {
  return useQuery({
    queryKey: ["workspaces"],
    queryFn: listWorkspaces,
    enabled,
    ...ruleQuery(null),
    ...WORKSPACE_QUERY_TIMES,
  });
}

export function useWorkspace(slug: Slug, enabled = true) {
  return useQuery({
    queryKey: workspaceKey(slug),
    queryFn: () => workspacesApi.getWorkspace(slug ?? ""),
    enabled: enabled && Boolean(slug),
    ...ruleQuery(slug, RECORD_RETRIES),
    ...WORKSPACE_QUERY_TIMES,
  });
}

export function useMembers(slug: Slug, enabled = true) {
  return useQuery({
    queryKey: [...workspaceKey(slug), "members"],
    queryFn: () => workspacesApi.listMembers(slug ?? ""),
    enabled: enabled && Boolean(slug),
    ...WORKSPACE_QUERY_TIMES,
  });
}

export function useSsoDomains(slug: Slug, enabled = true) {
  return useQuery({
    queryKey: [...workspaceKey(slug), "sso-domains"],
    queryFn: () => workspacesApi.listSsoDomains(slug ?? ""),
    enabled: enabled && Boolean(slug),
    ...WORKSPACE_QUERY_TIMES,
  });
}

export function useWorkspaceUsage(slug: Slug, range: UsageRange) {
  return useQuery({
    queryKey: [...workspaceKey(slug), "usage", range],
    queryFn: () => workspacesApi.getUsage(slug ?? "", range),
    enabled: Boolean(slug),
    placeholderData: keepPreviousData,
    ...WORKSPACE_QUERY_TIMES,
  });
}

export function useDataTransferred(slug: Slug, range: UsageRange = "7d") {
  return useQuery({
    queryKey: [...workspaceKey(slug), "usage", "data-transferred", range],
    queryFn: () => workspacesApi.getDataTransferred(slug ?? "", range),
    enabled: Boolean(slug),
    placeholderData: keepPreviousData,
    ...WORKSPACE_QUERY_TIMES,
  });
}

export function useMemberUsage(slug: Slug, cycle = "current", enabled = true) {
  return useQuery({
    queryKey: [...workspaceKey(slug), "usage", "me", cycle],
    queryFn: () => workspacesApi.getMemberUsage(slug ?? "", cycle),
    enabled: enabled && Boolean(slug),
  });
}

/** The signed-in person's own usage, in their personal workspace or as a member. */
export function useDataTransferUsage(slug: Slug, cycle = "current") {
  const isPersonal = slug === PERSONAL_WORKSPACE_SLUG;
  const personal = useQuery({
    queryKey: ["usage", cycle],
    queryFn: () => usersApi.getUsage(cycle),
    enabled: isPersonal,
    refetchOnWindowFocus: true,
  });
  const member = useMemberUsage(slug, cycle, !isPersonal);
  const { data: usage, isError, refetch } = isPersonal ? personal : member;
  return {
    usage,
    isError,
    refetch: () => {
      if (slug) void refetch();
    },
  };
}

export function useInvitationPreview(token: string | null | undefined) {
  return useQuery({
    queryKey: ["invitation", token],
    queryFn: () => workspacesApi.previewInvite(token ?? ""),
    enabled: Boolean(token),
    retry: false,
  });
}

export function useByoS3Config(slug: Slug, enabled = true) {
  return useQuery({
    queryKey: [...workspaceKey(slug), "byos3"],
    queryFn: () => workspacesApi.getByoS3Config(slug ?? ""),
    enabled: enabled && Boolean(slug),
    ...WORKSPACE_QUERY_TIMES,
  });
}

export function useFeatureDefaults(slug: Slug, enabled = true) {
  return useQuery({
    queryKey: [...workspaceKey(slug), "feature-defaults"],
    queryFn: () => workspacesApi.getFeatureDefaults(slug ?? ""),
    enabled: enabled && Boolean(slug),
  });
}

export function useEffectiveFeatureDefaults(slug: Slug, enabled = true) {
  return useQuery({
    queryKey: [...workspaceKey(slug), "feature-defaults", "effective"],
    queryFn: () => workspacesApi.getEffectiveFeatureDefaults(slug ?? ""),
    enabled: enabled && Boolean(slug),
    ...ruleQuery(slug),
    gcTime: 300_000,
    refetchOnMount: ({ state }) => state.isInvalidated,
    refetchOnWindowFocus: ({ state }) => !isForbiddenOrNotFound(state.error),
  });
}

/** Reads everything of a workspace again, and the list: it may have another slug by now, or be gone. */
export function useRefreshWorkspace(slug: string) {
  const cache = useQueryClient();
  return (refetchType: "active" | "none" = "active") =>
    Promise.all([
      cache.invalidateQueries({ queryKey: workspaceKey(slug), refetchType }),
      cache.invalidateQueries({ queryKey: ["workspaces"] }),
    ]);
}

/** Reads a workspace again when its tab is shown again: no event tells the portal what others have changed. */
export function useRefreshOnReturn(slug: string): void {
  const cache = useQueryClient();
  useEffect(
    () =>
      focusManager.subscribe((isVisible) => {
        if (isVisible)
          void cache.refetchQueries({ queryKey: workspaceKey(slug), type: "active", stale: true });
      }),
    [cache, slug],
  );
}

/** Changes something of one workspace; whatever the cache holds of it is then stale. */
function useWorkspaceMutation<Arguments extends unknown[], Answer>(
  slug: string,
  request: (slug: string, ...args: Arguments) => Promise<Answer>,
  staleKeys: readonly (readonly unknown[])[] = [workspaceKey(slug)],
) {
  const cache = useQueryClient();
  const refresh = () => Promise.all(staleKeys.map((queryKey) => cache.invalidateQueries({ queryKey })));
  return useMutation({
    mutationFn: (args: Arguments) => request(slug, ...args),
    onSuccess: refresh,
    // What the user acted on is out of date, as after another admin's change; or it has worked, and only the response
    // was lost.
    onError: () => void refresh(),
  });
}

export const useAddSsoDomain = (slug: string) => useWorkspaceMutation(slug, workspacesApi.addSsoDomain);
export const useClaimSsoDomain = (slug: string) =>
  useWorkspaceMutation(slug, workspacesApi.claimSsoSelfServiceDomain);
export const useVerifySsoDomain = (slug: string) => useWorkspaceMutation(slug, workspacesApi.verifySsoDomain);
export const useUpdateSsoDomain = (slug: string) => useWorkspaceMutation(slug, workspacesApi.updateSsoDomain);
export const useRemoveSsoDomain = (slug: string) => useWorkspaceMutation(slug, workspacesApi.removeSsoDomain);
export const useSetPortalRole = (slug: string) => useWorkspaceMutation(slug, workspacesApi.setPortalRole);
export const useRemoveMember = (slug: string) => useWorkspaceMutation(slug, workspacesApi.removeMember);
export const useBlockMember = (slug: string) => useWorkspaceMutation(slug, workspacesApi.blockMember);
export const useUnblockMember = (slug: string) => useWorkspaceMutation(slug, workspacesApi.unblockMember);

export const useInviteMember = (slug: string) => useWorkspaceMutation(slug, workspacesApi.invite);

/** A whole team at once: the workspace's record and its members are read again after the last, not after each. */
export const useInviteMembers = (slug: string) =>
  useWorkspaceMutation(slug, (_slug, invitations: readonly NewInvitation[]) =>
    settleConcurrently(invitations, INVITATIONS_AT_ONCE, (invitation) =>
      workspacesApi.invite(slug, invitation),
    ),
  );

export const useResendInvitation = (slug: string) => useWorkspaceMutation(slug, workspacesApi.resendInvite);
export const useRevokeInvitation = (slug: string) => useWorkspaceMutation(slug, workspacesApi.revokeInvite);

export function useUpdateWorkspaceSettings(slug: string) {
  const cache = useQueryClient();
  const refresh = useRefreshWorkspace(slug);
  return useMutation({
    mutationFn: ([change]: [WorkspaceSettingsChange]) => workspacesApi.updateSettings(slug, change),
    onSuccess: (_record, [{ slug: newSlug = slug }]) => {
      if (newSlug === slug) return refresh();
      cache.removeQueries({ queryKey: workspaceKey(newSlug) });
      // The old slug is gone: its 404 would bounce the page before it has moved to the new one.
      return refresh("none");
    },
    onError: () => void refresh(),
  });
}

/** The service takes only the whole list, which another admin may have changed since this page has read it. */
export const useSwitchSignInMethod = (slug: string) =>
  useWorkspaceMutation(
    slug,
    async (_slug, method: LoginMethod, isOn: boolean) => {
      const { organization } = await workspacesApi.getWorkspace(slug);
      const others = (organization?.disabledLoginMethods ?? []).filter((one) => one !== method);
      return workspacesApi.updateSettings(slug, {
        disabledLoginMethods: isOn ? others : [...others, method],
      });
    },
    [workspaceKey(slug), ["workspaces"]],
  );

export const useSetupByoS3 = (slug: string) => useWorkspaceMutation(slug, workspacesApi.setupByoS3, []);

/** For a change or a check of the workspace's own bucket. */
export const useByoS3Mutation = <Arguments extends unknown[], Answer>(
  slug: string,
  request: (slug: string, ...args: Arguments) => Promise<Answer>,
) => useWorkspaceMutation(slug, request, [[...workspaceKey(slug), "byos3"]]);
export const useDisconnectByoS3 = (slug: string) => useByoS3Mutation(slug, workspacesApi.disconnectByoS3);

function useListMutation<Input, Answer>(request: (input: Input) => Promise<Answer>) {
  const cache = useQueryClient();
  return useMutation({
    mutationFn: request,
    onSuccess: () => {
      // A record that was refused or "pending_setup" a moment ago would redirect the portal once more.
      cache.removeQueries({ queryKey: ["organization"], type: "inactive" });
      return cache.invalidateQueries({ queryKey: ["workspaces"] });
    },
  });
}

export const useCreateWorkspace = () => useListMutation(workspacesApi.create);
export const useAcceptInvitation = () => useListMutation(workspacesApi.acceptInvite);
