import { type LoginMethod, PORTAL_CAPABILITIES, type PortalCapability } from "../../../web/account/orgAccess";
import { validateSlug } from "../../../web/account/workspaceSlug";
import type {
  ByoS3Config,
  FeatureDefaults,
  WorkspaceListEntry,
  WorkspaceOrganization,
  WorkspaceRecord,
} from "../../../web/api/workspacesApi";
import { isDrmDefaultOn, isForensicDefaultOn } from "../../../web/policy/securityChoice";
import type { JsonTables } from "../core/jsonTables";
import { notFound, Refusal } from "../core/refusal";
import { newId } from "../core/secrets";
import type { People, Person } from "../people/people";

export type MemberRole = "owner" | "admin" | "member";

export interface Membership {
  userId: string;
  role: MemberRole;
  /** Read through `portalRolesOf`, which adds what the role implies. */
  portalRoles: string[];
  createdAt: string;
  blockedAt?: string;
}

export interface StoredSsoDomain {
  id: string;
  domain: string;
  status: "pending" | "verified" | "failed";
  lastCheckResult?: string;
  addedAt?: string;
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
  domains: StoredSsoDomain[];
  /** The domain that the identity provider was set up for; it can then be claimed as the first one. */
  providerSetUpFor?: string;
  defaults: FeatureDefaults;
  ownBucket?: ByoS3Config & { status: "connected" | "error"; lastValidatedAt: string };
}

export const PERSONAL_SLUG = "me";

const PORTAL_ROLE_CAPABILITIES: Record<string, readonly PortalCapability[]> = {
  org_admin: PORTAL_CAPABILITIES,
  security_auditor: [...PORTAL_CAPABILITIES.filter((name) => name.endsWith(":read")), "audit:export"],
};

/** Owners and admins hold "org_admin" by their role. */
export const portalRolesOf = ({ role, portalRoles }: Membership): string[] =>
  role === "member" ? portalRoles : [...new Set(["org_admin", ...portalRoles])];

export const capabilitiesOf = (membership: Membership): PortalCapability[] => [
  ...new Set(portalRolesOf(membership).flatMap((role) => PORTAL_ROLE_CAPABILITIES[role] ?? [])),
];

const isAt = (email: string, { domain, status }: StoredSsoDomain) =>
  status === "verified" && email.toLowerCase().endsWith(`@${domain}`);

const STANDARD_DEFAULTS: Required<FeatureDefaults> = {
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

/** Nothing of a person's own files is uploaded until they choose that. */
export const PERSONAL_DEFAULTS: Required<FeatureDefaults> = {
  ...STANDARD_DEFAULTS,
  fileBufferDefault: "never",
};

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

  const ensureFreeSlug = (slug: string, ownId?: string) => {
    if (!slug || validateSlug(slug)) {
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

  const isLoginMethodOff = (email: string, method: LoginMethod): boolean => {
    const userId = people.byEmail(email)?.id ?? "";
    return table
      .values()
      .some(
        (workspace) => membershipOf(workspace, userId) && workspace.disabledLoginMethods.includes(method),
      );
  };

  const verifiedDomainOf = (email: string) =>
    table
      .values()
      .flatMap((workspace) => workspace.domains)
      .find((entry) => isAt(email, entry));

  return {
    bySlug,
    byId: (id: string) => table.get(id),
    all: () => table.values(),
    membershipOf,
    forMember,
    /** A workspace of this person has switched the method off. */
    isLoginMethodOff,
    verifiedDomainOf,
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

    /** Whoever is a member already, for instance by their domain, gets the roles in addition. */
    addMember(workspace: Workspace, userId: string, role: MemberRole, portalRoles: string[] = []): Workspace {
      const present = workspace.members.find((member) => member.userId === userId);
      if (present?.blockedAt) return workspace;
      const member: Membership = {
        userId,
        createdAt: new Date().toISOString(),
        ...present,
        role: present && present.role !== "member" ? present.role : role,
        portalRoles: [...new Set([...(present?.portalRoles ?? []), ...portalRoles])],
      };
      const others = workspace.members.filter((one) => one !== present);
      return save({ ...workspace, members: [...others, member] });
    },

    change(
      workspace: Workspace,
      change: Partial<Pick<Workspace, "name" | "slug" | "status" | "disabledLoginMethods">>,
    ): Workspace {
      if (change.slug !== undefined) ensureFreeSlug(change.slug, workspace.id);
      const given = Object.fromEntries(Object.entries(change).filter(([, value]) => value !== undefined));
      return save({ ...workspace, ...given });
    },

    changeDefaults(workspace: Workspace, change: FeatureDefaults): Workspace {
      const defaults = { ...workspace.defaults, ...change };
      if (isDrmDefaultOn(defaults) && isForensicDefaultOn(defaults)) {
        throw new Refusal(
          409,
          "exclusive_security_conflict",
          "DRM and forensic watermarking can't both be on.",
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
            // Also while it awaits setup: only the workspace in effect reminds its members of that.
            canPublish: true,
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
      const roles = portalRolesOf(membership);
      return {
        type: "org",
        slug: workspace.slug,
        organization: organizationOf(workspace),
        membership: { role: membership.role },
        capabilities: { canManage: roles.includes("org_admin"), portal: capabilitiesOf(membership), roles },
      };
    },

    /** The single sign-on connection that an address has to use, if any. */
    ssoConnectionFor(email: string): string | undefined {
      const entry = verifiedDomainOf(email);
      return entry?.enforced ? entry.connection : undefined;
    },

    /** People who sign in through their organisation's connection join its workspace by themselves. */
    joinByDomain(person: Person) {
      for (const workspace of table.values()) {
        const joins = workspace.domains.some((entry) => entry.autoJoin && isAt(person.email, entry));
        if (joins) this.addMember(workspace, person.id, "member");
      }
    },
  };
}

export type Workspaces = ReturnType<typeof openWorkspaces>;

const organizationOf = (workspace: Workspace): WorkspaceOrganization => ({
  id: workspace.id,
  name: workspace.name,
  slug: workspace.slug,
  status: workspace.status,
  disabledLoginMethods: workspace.disabledLoginMethods,
});
