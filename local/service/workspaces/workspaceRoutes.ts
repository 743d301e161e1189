import type { FastifyInstance } from "fastify";
import { z } from "zod";
import { requireUser } from "../core/callerOf";
import { readInput } from "../core/readInput";
import { forbidden, notFound } from "../core/refusal";
import type { Service } from "../service";
import { PERSONAL_SLUG, STANDARD_DEFAULTS, type Workspace } from "./workspaces";

const NewWorkspaceInput = z.object({ name: z.string().trim().min(1).max(100), slug: z.string().trim() });
const SettingsInput = z.object({
  name: z.string().trim().min(1).max(100).optional(),
  slug: z.string().trim().optional(),
  disabledLoginMethods: z.array(z.enum(["google", "microsoft", "apple", "otp", "zoom", "teams"])).optional(),
});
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
  })
  .partial();
const InvitationInput = z.object({
  email: z.string().trim().toLowerCase().pipe(z.email("Please enter a valid email")),
  role: z.enum(["admin", "member"]).default("member"),
  portalRoles: z.array(z.enum(["org_admin", "security_auditor"])).optional(),
});

type SlugRoute = { Params: { slug: string } };

export function workspaceRoutes(app: FastifyInstance, service: Service) {
  const { sessions, workspaces, invitations } = service;
  const me = (request: Parameters<typeof requireUser>[1]) => requireUser(sessions, request);

  app.get("/api/v1/workspaces", async (request) => workspaces.listFor(me(request).id));

  app.post("/api/v1/workspaces", async (request, reply) => {
    const { person } = me(request);
    const workspace = workspaces.add(person, readInput(NewWorkspaceInput, request.body));
    service.announceWorkspace(workspace);
    return reply.code(201).send(workspaces.recordFor(workspace.slug, person.id));
  });

  app.get<SlugRoute>("/api/v1/workspaces/:slug", async (request) =>
    workspaces.recordFor(request.params.slug, me(request).id),
  );

  app.patch<SlugRoute>("/api/v1/workspaces/:slug", async (request) => {
    const { id } = me(request);
    const { workspace } = workspaces.forManager(request.params.slug, id);
    const changed = workspaces.change(workspace, readInput(SettingsInput, request.body));
    service.announceWorkspace(changed);
    return workspaces.recordFor(changed.slug, id);
  });

  app.get<SlugRoute>("/api/v1/workspaces/:slug/feature-defaults/effective", async (request) => {
    const { id } = me(request);
    if (request.params.slug === PERSONAL_SLUG) return STANDARD_DEFAULTS;
    return workspaces.forMember(request.params.slug, id).workspace.defaults;
  });

  app.get<SlugRoute>(
    "/api/v1/workspaces/:slug/feature-defaults",
    async (request) => workspaces.forManager(request.params.slug, me(request).id).workspace.defaults,
  );

  app.put<SlugRoute>("/api/v1/workspaces/:slug/feature-defaults", async (request) => {
    const { workspace } = workspaces.forManager(request.params.slug, me(request).id);
    const changed = workspaces.changeDefaults(workspace, readInput(DefaultsInput, request.body));
    service.announceWorkspace(changed);
    return changed.defaults;
  });

  // ---- members

  const ordinaryMember = (workspace: Workspace, userId: string) => {
    const member = workspace.members.find((one) => one.userId === userId);
    if (!member) throw notFound("There is no such member.");
    if (member.role === "owner") throw forbidden("The owner can't be changed.");
    return member;
  };
  const changeMember = (
    workspace: Workspace,
    userId: string,
    change: (member: Workspace["members"][number]) => Workspace["members"][number] | undefined,
  ) => {
    const member = ordinaryMember(workspace, userId);
    const members = workspace.members.flatMap((one) => (one === member ? (change(one) ?? []) : one));
    service.announceWorkspace(workspaces.save({ ...workspace, members }), [userId]);
    return { success: true };
  };
  type MemberRoute = { Params: { slug: string; userId: string } };

  app.get<SlugRoute>("/api/v1/workspaces/:slug/members", async (request) => {
    const { workspace } = workspaces.forMember(request.params.slug, me(request).id);
    return { members: workspaces.membersOf(workspace), pendingInvites: invitations.pendingOf(workspace) };
  });

  app.delete<MemberRoute>("/api/v1/workspaces/:slug/members/:userId", async (request) => {
    const { workspace } = workspaces.forManager(request.params.slug, me(request).id);
    return changeMember(workspace, request.params.userId, () => undefined);
  });

  app.post<MemberRoute>("/api/v1/workspaces/:slug/members/:userId/block", async (request) => {
    const { workspace } = workspaces.forManager(request.params.slug, me(request).id);
    const blockedAt = new Date().toISOString();
    return changeMember(workspace, request.params.userId, (member) => ({ ...member, blockedAt }));
  });

  app.post<MemberRoute>("/api/v1/workspaces/:slug/members/:userId/unblock", async (request) => {
    const { workspace } = workspaces.forManager(request.params.slug, me(request).id);
    return changeMember(workspace, request.params.userId, ({ blockedAt: _ended, ...member }) => member);
  });

  app.put<{ Params: { slug: string; userId: string; role: string } }>(
    "/api/v1/workspaces/:slug/members/:userId/portal-roles/:role",
    async (request) => {
      const { slug, userId } = request.params;
      const { workspace } = workspaces.forManager(slug, me(request).id);
      const role = readInput(z.enum(["org_admin", "security_auditor"]), request.params.role);
      const { granted } = readInput(z.object({ granted: z.boolean() }), request.body);
      return changeMember(workspace, userId, (member) => {
        const others = member.portalRoles.filter((one) => one !== role);
        return { ...member, portalRoles: granted ? [...others, role] : others };
      });
    },
  );

  // ---- invitations

  app.post<SlugRoute>("/api/v1/workspaces/:slug/invitations", async (request, reply) => {
    const { person } = me(request);
    const { workspace } = workspaces.forManager(request.params.slug, person.id);
    const { id, email } = invitations.invite(workspace, person, readInput(InvitationInput, request.body));
    return reply.code(201).send({ id, email });
  });

  type InvitationRoute = { Params: { slug: string; id: string } };
  app.post<InvitationRoute>("/api/v1/workspaces/:slug/invitations/:id/resend", async (request) => {
    const { workspace } = workspaces.forManager(request.params.slug, me(request).id);
    invitations.resend(workspace, request.params.id);
    return { success: true };
  });
  app.delete<InvitationRoute>("/api/v1/workspaces/:slug/invitations/:id", async (request) => {
    const { workspace } = workspaces.forManager(request.params.slug, me(request).id);
    invitations.revoke(workspace, request.params.id);
    return { success: true };
  });

  type TokenRoute = { Params: { token: string } };
  app.get<TokenRoute>("/api/v1/workspaces/invitations/:token", async (request) =>
    invitations.preview(request.params.token),
  );
  app.post<TokenRoute>("/api/v1/workspaces/invitations/:token/accept", async (request) => {
    const { person } = me(request);
    const workspace = invitations.accept(request.params.token, person);
    service.announceWorkspace(workspace);
    return workspaces.recordFor(workspace.slug, person.id);
  });
}
