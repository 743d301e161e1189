import type { FastifyInstance, FastifyRequest } from "fastify";
import { z } from "zod";
import type { DnsRecord, SsoDomainRecord } from "../../../web/api/workspacesApi";
import { readInput } from "../core/readInput";
import { notFound, Refusal } from "../core/refusal";
import { fingerprint, newId } from "../core/secrets";
import type { Service } from "../service";
import type { DnsHost } from "../vendors/dnsHost";
import type { IdentityProviderSetup } from "../vendors/identityProviderSetup";
import { describeChange } from "./auditLog";
import { type Portal, type PortalCall, WORKSPACE_API } from "./portal";
import type { StoredSsoDomain, Workspace } from "./workspaces";

const PENDING_LIFE_MS = 7 * 24 * 60 * 60 * 1000;
const DomainInput = z.strictObject({
  domain: z.string().trim().toLowerCase().max(253).regex(z.regexes.domain, "This is not a domain."),
});
const PolicyInput = z.strictObject({ enforced: z.boolean(), autoJoin: z.boolean() }).partial();

type DomainRoute = { Params: { id: string } };

interface SsoRouteDeps extends Pick<Service, "workspaces"> {
  portal: Portal;
  dns: DnsHost;
  identityProvider: IdentityProviderSetup;
}

const recordFor = ({ id }: Workspace, domain: string): DnsRecord => ({
  type: "TXT",
  name: `_quorvane-verification.${domain}`,
  value: `quorvane-verification=${fingerprint(`${id}/${domain}`).slice(0, 32)}`,
});

function toResponse(workspace: Workspace, { connection: _, ...entry }: StoredSsoDomain): SsoDomainRecord {
  return { ...entry, record: recordFor(workspace, entry.domain) };
}

export function ssoRoutes(app: FastifyInstance, { workspaces, portal, dns, identityProvider }: SsoRouteDeps) {
  const SSO = `${WORKSPACE_API}/sso`;

  function addDomain({ workspace, commit }: PortalCall, domain: string, connection: string): SsoDomainRecord {
    if (workspace.domains.some((entry) => entry.domain === domain)) {
      throw new Refusal(409, "domain_exists", "This workspace has already added that domain.");
    }
    const entry: StoredSsoDomain = {
      id: newId("domain"),
      domain,
      connection,
      status: "pending",
      addedAt: new Date().toISOString(),
      enforced: false,
      autoJoin: false,
    };
    commit({ ...workspace, domains: [...workspace.domains, entry] }, "sso.domain_added", domain);
    return toResponse(workspace, entry);
  }

  function domainOf(request: FastifyRequest<DomainRoute>) {
    const { workspace, commit } = portal(request, "settings:manage");
    const entry = workspace.domains.find(({ id }) => id === request.params.id);
    if (!entry) throw notFound("There is no such domain.");
    const change = (changes: Partial<StoredSsoDomain>, action: string) => {
      const changed = { ...entry, ...changes };
      const domains = workspace.domains.map((one) => (one === entry ? changed : one));
      commit({ ...workspace, domains }, action, `${entry.domain}; ${describeChange(changes)}`);
      return toResponse(workspace, changed);
    };
    return { workspace, commit, entry, change };
  }

  function check(workspace: Workspace, { domain, addedAt }: StoredSsoDomain): Partial<StoredSsoDomain> {
    if (workspaces.verifiedDomainOf(`anyone@${domain}`))
      return { status: "failed", lastCheckResult: "conflict" };
    if (addedAt && Date.now() - Date.parse(addedAt) > PENDING_LIFE_MS)
      return { status: "failed", lastCheckResult: "expired" };
    const { name, value } = recordFor(workspace, domain);
    const found = dns.resolveTxt(name);
    if (found.includes(value)) return { status: "verified", lastCheckResult: "verified" };
    return { lastCheckResult: found.length > 0 ? "token_mismatch" : "no_record" };
  }

  app.get(`${SSO}/domains`, async (request) => {
    const { workspace } = portal(request, "settings:read");
    return workspace.domains.map((entry) => toResponse(workspace, entry));
  });

  app.get(`${SSO}/domains/preview`, async (request) => {
    const { workspace } = portal(request, "settings:manage");
    const { domain } = readInput(DomainInput, request.query);
    return { domain, record: recordFor(workspace, domain) };
  });

  // Further domains share the first one's identity provider.
  app.post(`${SSO}/domains`, async (request) => {
    const call = portal(request, "settings:manage");
    const connection = call.workspace.domains[0]?.connection;
    if (!connection) throw new Refusal(409, "no_identity_provider", "Set up your identity provider first.");
    return addDomain(call, readInput(DomainInput, request.body).domain, connection);
  });

  app.post(`${SSO}/self-service/start`, async (request) => {
    const { workspace, audit } = portal(request, "settings:manage");
    const { domain } = readInput(DomainInput, request.query);
    if (workspace.domains.length > 0)
      throw new Refusal(409, "already_set_up", "Single sign-on is set up already.");
    audit("sso.setup_started", domain);
    return { url: identityProvider.start(workspace, domain) };
  });

  app.post(`${SSO}/self-service/claim`, async (request) => {
    const call = portal(request, "settings:manage");
    const { domain } = readInput(DomainInput, request.query);
    if (call.workspace.providerSetUpFor !== domain) {
      throw new Refusal(
        409,
        "setup_unfinished",
        "Finish setting up your identity provider in the other tab, then try again.",
      );
    }
    return addDomain(call, domain, `${call.workspace.id}-sso`);
  });

  app.post<DomainRoute>(`${SSO}/domains/:id/verify`, async (request) => {
    const { workspace, entry, change } = domainOf(request);
    return entry.status === "pending"
      ? change(check(workspace, entry), "sso.domain_checked")
      : toResponse(workspace, entry);
  });

  app.patch<DomainRoute>(`${SSO}/domains/:id`, async (request) => {
    const { entry, change } = domainOf(request);
    if (entry.status !== "verified") throw new Refusal(409, "not_verified", "Verify the domain first.");
    return change(readInput(PolicyInput, request.body), "sso.policy_changed");
  });

  app.delete<DomainRoute>(`${SSO}/domains/:id`, async (request) => {
    const { workspace, commit, entry } = domainOf(request);
    const domains = workspace.domains.filter((one) => one !== entry);
    const changed = { ...workspace, domains };
    if (domains.length === 0) changed.providerSetUpFor = undefined;
    // Without a verified domain the portal cannot turn a method back on, and members could be locked out.
    if (!domains.some(({ status }) => status === "verified")) changed.disabledLoginMethods = [];
    commit(changed, "sso.domain_removed", entry.domain);
    return { success: true };
  });
}
