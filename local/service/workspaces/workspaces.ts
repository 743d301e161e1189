import { RESERVED_SLUGS } from "../../../web/account/workspaceSlug";
import type {
  ByoS3Config,
  FeatureDefaults,
  WorkspaceListEntry,
  WorkspaceMember,
  WorkspaceOrganization,
  WorkspaceRecord,
} from "../../../web/api/types";
import type { JsonTables } from "../core/jsonTables";
import { forbidden, notFound, Refusal } from "../core/refusal";
import { newId } from "../core/secrets";
import type { People, Person } from "../people/people";

export type MemberRole = "owner" | "admin" | "member";

export interface Membership {
  userId: string;
  role: MemberRole;
  portalRoles: string[];
  createdAt: string;
  blockedAt?: string;
}

export interface SsoDomainRecord {
  id: string;
  domain: string;
  status: "pending" | "verified" | "failed";
  enforced: boolean;
  autoJoin: boolean;
  /** The provider connection that signs people of this domain in. */
  connection: string;
}

export interface Workspace {
  /** The organisation's id. */
  id: string;
  slug: string;
  name: string;
  status: "active" | "pending_setup";
  disabledLoginMethods: string[];
  members: Membership[];
  domains: SsoDomainRecord[];
  defaults: FeatureDefaults;
  ownBucket?: ByoS3Config & { status: "connected" | "error"; lastValidatedAt: string };
}

export const PERSONAL_SLUG = "me";

const PORTAL_AREAS = ["overview", "usage", "users", "audit", "settings", "storage"];
const ALL_CAPABILITIES = PORTAL_AREAS.flatMap((area) =>
  ["manage", "export", "read"].map((action) => `${area}:${action}`),
);
const PORTAL_ROLE_CAPABILITIES: Record<string, string[]> = {
  org_admin: ALL_CAPABILITIES,
  security_auditor: ["overview:read", "users:read", "audit:read", "audit:export"],
};

export const STANDARD_DEFAULTS: Required<FeatureDefaults> = {
  fileBufferDefault: "s3",
  screenshareBufferDefault: "never",
  drmDefault: "off",
  forensicWatermarkDefault: "off",
  guestAccessDefault: "anyone",
  boxEnabled: true,
  frameioEnabled: true,
  iconikEnabled: true,
  flowptEnabled: true,
  premiereEnabled: true,
  studioEnabled: true,
};

const isAlwaysDrm = (defaults: FeatureDefaults) =>
  defaults.drmDefault === "always" || defaults.drmDefault === "hardware_always";

export function openWorkspaces(tables: JsonTables, people: People) {
  const table = tables.table<Workspace>("workspaces");
  const bySlug = (slug: string) => table.values().find((workspace) => workspace.slug === slug);

  const membershipOf = (workspace: Workspace, userId: string) =>
    workspace.members.find((member) => member.userId === userId && !member.blockedAt);

  /** The workspace and the person's place in it; a stranger learns no more than that there is none. */
  const forMember = (slug: string, userId: string) => {
    const workspace = bySlug(slug);
    if (!workspace) throw notFound("There is no such workspace.");
    const membership = membershipOf(workspace, userId);
    if (!membership) throw new Refusal(403, "not_org_member", "You're not a member of this workspace.");
    return { workspace, membership };
  };

  const forManager = (slug: string, userId: string) => {
    const found = forMember(slug, userId);
    if (!canManage(found.membership)) throw forbidden("Only admins can change this workspace.");
    return found;
  };

  const ensureFreeSlug = (slug: string, ownId?: string) => {
    const isWellFormed = /^[a-z0-9](?:[a-z0-9-]{1,48})[a-z0-9]$/.test(slug);
    if (!isWellFormed || RESERVED_SLUGS.includes(slug)) {
      throw new Refusal(400, "invalid_slug", "This workspace URL can't be used.");
    }
    const holder = bySlug(slug);
    if (holder && holder.id !== ownId) {
      throw new Refusal(409, "slug_taken", "This workspace URL is already taken.");
    }
  };

  const save = (workspace: Workspace) => {
    table.set(workspace.id, workspace);
    return workspace;
  };

  return {
    bySlug,
    byId: (id: string) => table.get(id),
    all: () => table.values(),
    membershipOf,
    forMember,
    forManager,
    save,

    add(owner: Person, { name, slug }: { name: string; slug: string }, id = newId("org")): Workspace {
      ensureFreeSlug(slug);
      const now = new Date().toISOString();
      return save({
        id,
        slug,
        name,
        status: "active",
        disabledLoginMethods: [],
        members: [{ userId: owner.id, role: "owner", portalRoles: [], createdAt: now }],
        domains: [],
        defaults: { ...STANDARD_DEFAULTS },
      });
    },

    addMember(workspace: Workspace, userId: string, role: MemberRole, portalRoles: string[] = []): Workspace {
      if (workspace.members.some((member) => member.userId === userId)) return workspace;
      const member = { userId, role, portalRoles, createdAt: new Date().toISOString() };
      return save({ ...workspace, members: [...workspace.members, member] });
    },

    change(
      workspace: Workspace,
      change: Partial<Pick<Workspace, "name" | "slug" | "disabledLoginMethods">>,
    ): Workspace {
      if (change.slug !== undefined) ensureFreeSlug(change.slug, workspace.id);
      const given = Object.fromEntries(Object.entries(change).filter(([, value]) => value !== undefined));
      return save({ ...workspace, ...given });
    },

    changeDefaults(workspace: Workspace, change: FeatureDefaults): Workspace {
      const defaults = { ...workspace.defaults, ...change };
      if (isAlwaysDrm(defaults) && defaults.forensicWatermarkDefault === "always") {
        throw new Refusal(
          409,
          "exclusive_security_conflict",
          "DRM and forensic watermarking can't both be required.",
        );
      }
      return save({ ...workspace, defaults });
    },

    listFor(userId: string): WorkspaceListEntry[] {
      const own: WorkspaceListEntry = {
        slug: PERSONAL_SLUG,
        type: "personal",
        label: "Personal",
        role: null,
        status: "active",
        canPublish: true,
        landing: `/workspaces/${PERSONAL_SLUG}`,
        organization: null,
      };
      const shared = table.values().flatMap((workspace): WorkspaceListEntry[] => {
        const membership = membershipOf(workspace, userId);
        if (!membership) return [];
        return [
          {
            slug: workspace.slug,
            type: "org",
            label: workspace.name,
            role: membership.role,
            status: workspace.status,
            canPublish: workspace.status === "active",
            landing: `/workspaces/${workspace.slug}`,
            organization: organizationOf(workspace),
          },
        ];
      });
      return [own, ...shared];
    },

    recordFor(slug: string, userId: string): WorkspaceRecord {
      if (slug === PERSONAL_SLUG) {
        return { type: "personal", slug, organization: null, membership: null, capabilities: null };
      }
      const { workspace, membership } = forMember(slug, userId);
      const portal = canManage(membership)
        ? ALL_CAPABILITIES
        : [...new Set(membership.portalRoles.flatMap((role) => PORTAL_ROLE_CAPABILITIES[role] ?? []))];
      return {
        type: "org",
        slug: workspace.slug,
        organization: organizationOf(workspace),
        membership: { role: membership.role },
        capabilities: { canManage: canManage(membership), portal, roles: membership.portalRoles },
      };
    },

    membersOf(workspace: Workspace): WorkspaceMember[] {
      return workspace.members.flatMap((member) => {
        const person = people.get(member.userId);
        if (!person) return [];
        const { email, name } = person;
        const sso = workspace.domains.some(
          ({ domain, enforced }) => enforced && email.endsWith(`@${domain}`),
        );
        return [{ ...member, email, name, sso, lastActiveAt: null, blockedAt: member.blockedAt ?? null }];
      });
    },

    /** The single sign-on connection that an address has to use, if any. */
    ssoConnectionFor(email: string): string | undefined {
      const domain = email.split("@")[1]?.toLowerCase();
      return table
        .values()
        .flatMap((workspace) => workspace.domains)
        .find((entry) => entry.domain === domain && entry.status === "verified" && entry.enforced)
        ?.connection;
    },

    /** People who sign in through their organisation's connection join its workspace by themselves. */
    joinByDomain(person: Person) {
      const domain = person.email.split("@")[1];
      for (const workspace of table.values()) {
        const joins = workspace.domains.some(
          (entry) => entry.domain === domain && entry.status === "verified" && entry.autoJoin,
        );
        if (joins) this.addMember(workspace, person.id, "member");
      }
    },
  };
}

export type Workspaces = ReturnType<typeof openWorkspaces>;

const canManage = (membership: Membership) =>
  membership.role !== "member" || membership.portalRoles.includes("org_admin");

const organizationOf = (workspace: Workspace): WorkspaceOrganization => ({
  id: workspace.id,
  name: workspace.name,
  slug: workspace.slug,
  status: workspace.status,
  disabledLoginMethods: workspace.disabledLoginMethods,
});
