import type { FastifyInstance, FastifyRequest } from "fastify";
import { z } from "zod";
import type { PortalCapability } from "../../../web/account/orgAccess";
import type { MemberList } from "../../../web/api/workspacesApi";
import { requireUser } from "../core/callerOf";
import { readInput } from "../core/readInput";
import { forbidden, notFound, Refusal } from "../core/refusal";
import type { Service } from "../service";
import type { AuditLog } from "./auditLog";
import { type Portal, WORKSPACE_API } from "./portal";
import { type Membership, portalRolesOf } from "./workspaces";

const PortalRole = z.enum(["org_admin", "security_auditor"]);
const InvitationInput = z.strictObject({
  email: z.string().trim().toLowerCase().pipe(z.email("Please enter a valid email")),
  role: z.enum(["admin", "member"]).default("member"),
  portalRoles: z.array(PortalRole).optional(),
});

type MemberRoute = { Params: { userId: string; role?: string } };
type InvitationRoute = { Params: { id: string } };
type TokenRoute = { Params: { token: string } };

interface MemberRouteDeps
  extends Pick<
    Service,
    "sessions" | "people" | "workspaces" | "invitations" | "meetings" | "announceWorkspace"
  > {
  portal: Portal;
  auditLog: AuditLog;
  lastActiveOf(userId: string): string | null;
}

export function memberRoutes(app: FastifyInstance, deps: MemberRouteDeps) {
  const { sessions, people, workspaces, invitations, portal, auditLog, lastActiveOf, announceWorkspace } =
    deps;
  const { seats } = deps.meetings;
  const MEMBER = `${WORKSPACE_API}/members/:userId`;

  /** `replace` puts another membership in the member's place, or none. */
  function targetOf(request: FastifyRequest<MemberRoute>, capability: PortalCapability) {
    const { workspace, require, commit } = portal(request, capability);
    const member = workspace.members.find(({ userId }) => userId === request.params.userId);
    if (!member) throw notFound("There is no such member.");
    if (portalRolesOf(member).includes("org_admin")) require("settings:manage");
    const replace = (next: Membership | null, action: string, detail = "") => {
      if (member.role === "owner" && (!next || next.blockedAt))
        throw forbidden("The owner can't be removed.");
      const members = workspace.members.flatMap((one) => (one === member ? (next ?? []) : one));
      commit({ ...workspace, members }, action, `${people.get(member.userId)?.email} ${detail}`.trim());
      return { success: true };
    };
    return { workspace, member, replace };
  }

  app.get(`${WORKSPACE_API}/members`, async (request): Promise<MemberList> => {
    const { workspace } = portal(request, "users:read");
    const members = workspace.members.flatMap((member) => {
      const person = people.get(member.userId);
      if (!person) return [];
      const { email, name } = person;
      const sso = workspaces.ssoConnectionFor(email) !== undefined;
      return {
        ...member,
        email,
        name,
        sso,
        portalRoles: portalRolesOf(member),
        lastActiveAt: lastActiveOf(person.id),
      };
    });
    return { members, pendingInvites: invitations.pendingOf(workspace) };
  });

  app.delete<MemberRoute>(MEMBER, async (request) =>
    targetOf(request, "users:manage").replace(null, "member.removed"),
  );

  app.post<MemberRoute>(`${MEMBER}/block`, async (request) => {
    const { workspace, member, replace } = targetOf(request, "users:manage");
    const answer = replace({ ...member, blockedAt: new Date().toISOString() }, "member.blocked");
    // Of a member who is only removed, it goes on to its end.
    const seat = seats.get(member.userId);
    if (seat?.organizationId === workspace.id)
      seats.end(seat, { reason: "seat-released", cause: "present-revoked" });
    return answer;
  });

  // Lifts the block only: the person is a member again once invited.
  app.post<MemberRoute>(`${MEMBER}/unblock`, async (request) => {
    const { member, replace } = targetOf(request, "users:manage");
    if (!member.blockedAt) throw new Refusal(409, "not_blocked", "This member is not blocked.");
    return replace(null, "member.unblocked");
  });

  app.put<MemberRoute>(`${MEMBER}/portal-roles/:role`, async (request) => {
    const { member, replace } = targetOf(request, "settings:manage");
    const portalRole = readInput(PortalRole, request.params.role);
    const { granted } = readInput(z.strictObject({ granted: z.boolean() }), request.body);
    const isOwner = member.role === "owner";
    if (isOwner && portalRole === "org_admin") throw forbidden("The owner is always an admin.");
    const others = portalRolesOf(member).filter((one) => one !== portalRole);
    const portalRoles = granted ? [...others, portalRole] : others;
    const role = portalRoles.includes("org_admin") ? "admin" : "member";
    const action = granted ? "member.role_granted" : "member.role_revoked";
    return replace({ ...member, portalRoles, role: isOwner ? "owner" : role }, action, portalRole);
  });

  app.post(`${WORKSPACE_API}/invitations`, async (request, reply) => {
    const { person, workspace, require, audit } = portal(request, "users:manage");
    const input = readInput(InvitationInput, request.body);
    if (input.role === "admin" || input.portalRoles?.length) require("settings:manage");
    const { id, email } = invitations.invite(workspace, person, input);
    audit("invitation.sent", email);
    return reply.code(201).send({ id, email });
  });

  app.post<InvitationRoute>(`${WORKSPACE_API}/invitations/:id/resend`, async (request) => {
    const { workspace, audit } = portal(request, "users:manage");
    audit("invitation.resent", invitations.resend(workspace, request.params.id).email);
    return { success: true };
  });

  app.delete<InvitationRoute>(`${WORKSPACE_API}/invitations/:id`, async (request) => {
    const { workspace, audit } = portal(request, "users:manage");
    audit("invitation.cancelled", invitations.revoke(workspace, request.params.id).email);
    return { success: true };
  });

  app.get<TokenRoute>("/api/v1/workspaces/invitations/:token", async (request) =>
    invitations.preview(request.params.token),
  );

  app.post<TokenRoute>("/api/v1/workspaces/invitations/:token/accept", async (request) => {
    const { person } = requireUser(sessions, request);
    const workspace = invitations.accept(request.params.token, person);
    auditLog.add(workspace, person, "invitation.accepted");
    announceWorkspace(workspace);
    return workspaces.recordFor(workspace.slug, person.id);
  });
}
