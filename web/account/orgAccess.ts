import type { WorkspaceMember, WorkspaceRecord } from "../api/workspacesApi";

const CAPABILITY_AREAS = ["overview", "usage", "users", "audit", "settings", "storage"] as const;
const CAPABILITY_ACTIONS = ["manage", "export", "read"] as const;
export type PortalCapability = `${(typeof CAPABILITY_AREAS)[number]}:${(typeof CAPABILITY_ACTIONS)[number]}`;

export const PORTAL_CAPABILITIES: readonly PortalCapability[] = CAPABILITY_AREAS.flatMap((area) =>
  CAPABILITY_ACTIONS.map((action): PortalCapability => `${area}:${action}`),
);

export interface OrgAccess {
  state: "loading" | "none" | "pending_setup" | "ok";
  canManage: boolean;
  capabilities: ReadonlySet<string>;
  hasManagementRole: boolean;
  can(capability: PortalCapability): boolean;
}

function access(
  state: OrgAccess["state"],
  canManage = false,
  capabilities: Iterable<string> = [],
  hasManagementRole = false,
): OrgAccess {
  const held = new Set(capabilities);
  return {
    state,
    canManage,
    capabilities: held,
    hasManagementRole,
    can: (capability) => held.has(capability),
  };
}

/** What the member may see and do in the portal. What the service says goes before what the role implies. */
export function resolveOrgAccess(
  workspace: WorkspaceRecord | null | undefined,
  isLoading: boolean,
): OrgAccess {
  if (isLoading || !workspace) return access("loading");
  if (!workspace.organization) return access("none");
  const role = workspace.membership?.role;
  if (workspace.organization.status === "pending_setup" && role === "owner") return access("pending_setup");
  const managesByRole = role === "owner" || role === "admin";
  const { canManage = managesByRole, portal, roles } = workspace.capabilities ?? {};
  const granted = roles ?? portal;
  return access(
    "ok",
    canManage,
    portal ?? (canManage ? PORTAL_CAPABILITIES : []),
    granted ? granted.length > 0 : managesByRole,
  );
}

export const PORTAL_ROLE_OPTIONS = [
  { value: "org_admin", label: "Org Admin" },
  { value: "security_auditor", label: "Security Auditor" },
] as const;

export function portalRoleLabel(value: string): string {
  return PORTAL_ROLE_OPTIONS.find((option) => option.value === value)?.label ?? value;
}

export function summarizePortalRoles(roles: readonly string[]): string {
  if (roles.length === 0) return "None";
  return roles.length > 2 ? `${roles.length} roles` : roles.map(portalRoleLabel).join(", ");
}

/** The ways to sign in that an organisation can switch off. */
export const LoginMethod = {
  Google: "google",
  Microsoft: "microsoft",
  Apple: "apple",
  Otp: "otp",
  Zoom: "zoom",
  Teams: "teams",
} as const;
export type LoginMethod = (typeof LoginMethod)[keyof typeof LoginMethod];

export function isMemberBlocked(member: Pick<WorkspaceMember, "blockedAt">): boolean {
  return Boolean(member.blockedAt);
}
