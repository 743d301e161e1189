import type { FastifyInstance } from "fastify";
import { z } from "zod";
import { LoginMethod } from "../../../web/account/orgAccess";
import type { FeatureDefaults } from "../../../web/api/workspacesApi";
import { requireUser } from "../core/callerOf";
import { readInput } from "../core/readInput";
import { forbidden, Refusal } from "../core/refusal";
import type { Service } from "../service";
import { type AuditLog, describeChange } from "./auditLog";
import { type Portal, WORKSPACE_API } from "./portal";
import { PERSONAL_DEFAULTS, PERSONAL_SLUG } from "./workspaces";

const NewWorkspaceInput = z.strictObject({
  name: z.string().trim().min(1).max(100),
  slug: z.string().trim(),
});
const SettingsInput = NewWorkspaceInput.extend({
  disabledLoginMethods: z.array(z.enum(LoginMethod)),
}).partial();
const DefaultsInput = z
  .strictObject({
    fileBufferDefault: z.enum(["s3", "no_cache", "never"]),
    screenshareBufferDefault: z.enum(["buffer", "never"]),
    drmDefault: z.enum(["off", "software", "always", "hardware", "hardware_always"]),
    forensicWatermarkDefault: z.enum(["off", "on", "always"]),
    guestAccessDefault: z.enum(["anyone", "account", "sso"]),
    boxEnabled: z.boolean(),
    frameioEnabled: z.boolean(),
    iconikEnabled: z.boolean(),
    flowptEnabled: z.boolean(),
    premiereEnabled: z.boolean(),
    studioEnabled: z.boolean(),
  } satisfies Record<keyof FeatureDefaults, z.ZodType>)
  .partial();

type SlugRoute = { Params: { slug: string } };

interface WorkspaceRouteDeps
  extends Pick<Service, "sessions" | "workspaces" | "meetings" | "announceWorkspace"> {
  portal: Portal;
  auditLog: AuditLog;
}

export function workspaceRoutes(app: FastifyInstance, deps: WorkspaceRouteDeps) {
  const { sessions, workspaces, meetings, portal, auditLog, announceWorkspace } = deps;

  app.get("/api/v1/workspaces", async (request) => workspaces.listFor(requireUser(sessions, request).id));

  // Organisations come into being by contract. This names and activates the caller's.
  app.post("/api/v1/workspaces", async (request, reply) => {
    const { person } = requireUser(sessions, request);
    const naming = readInput(NewWorkspaceInput, request.body);
    const owned = workspaces.all().find((one) => workspaces.membershipOf(one, person.id)?.role === "owner");
    if (!owned) throw forbidden("You have no organisation to set up.");
    if (owned.status === "active")
      throw new Refusal(409, "already_set_up", "You already belong to a workspace.");
    const workspace = workspaces.change(owned, { ...naming, status: "active" });
    auditLog.add(workspace, person, "workspace.created", describeChange(naming));
    announceWorkspace(workspace);
    return reply.code(201).send(workspaces.recordFor(workspace.slug, person.id));
  });

  app.get<SlugRoute>(WORKSPACE_API, async (request) =>
    workspaces.recordFor(request.params.slug, requireUser(sessions, request).id),
  );

  app.patch(WORKSPACE_API, async (request) => {
    const { person, workspace, commit } = portal(request, "settings:manage");
    const change = readInput(SettingsInput, request.body);
    if (
      change.disabledLoginMethods?.length &&
      !workspace.domains.some(({ status }) => status === "verified")
    ) {
      throw new Refusal(409, "no_verified_domain", "Verify a domain before you turn off a sign in method.");
    }
    const changed = workspaces.change(workspace, change);
    // A live presentation finds its workspace's access rules by the slug.
    for (const seat of meetings.seats.all()) {
      if (seat.workspaceSlug === workspace.slug) seat.workspaceSlug = changed.slug;
    }
    commit(changed, "workspace.settings_changed", describeChange(change));
    return workspaces.recordFor(changed.slug, person.id);
  });

  app.get<SlugRoute>(`${WORKSPACE_API}/feature-defaults/effective`, async (request) => {
    requireUser(sessions, request);
    return request.params.slug === PERSONAL_SLUG ? PERSONAL_DEFAULTS : portal(request).workspace.defaults;
  });

  app.get(
    `${WORKSPACE_API}/feature-defaults`,
    async (request) => portal(request, "settings:manage").workspace.defaults,
  );

  app.put(`${WORKSPACE_API}/feature-defaults`, async (request) => {
    const { workspace, commit } = portal(request, "settings:manage");
    const patch = readInput(DefaultsInput, request.body);
    const changed = workspaces.changeDefaults(workspace, patch);
    commit(changed, "workspace.defaults_changed", describeChange(patch));
    return changed.defaults;
  });

  app.get(`${WORKSPACE_API}/audit-log/export`, async (request, reply) => {
    const { workspace, audit } = portal(request, "audit:export");
    audit("audit_log.exported");
    const fileName = `audit-log-${workspace.slug}-${new Date().toISOString().slice(0, 10)}.zip`;
    return reply
      .header("content-disposition", `attachment; filename="${fileName}"`)
      .type("application/zip")
      .send(auditLog.archive(workspace));
  });
}
