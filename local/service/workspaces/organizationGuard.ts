import type { FastifyInstance, FastifyRequest } from "fastify";
import { callerOf } from "../core/callerOf";
import { Refusal } from "../core/refusal";
import type { Service } from "../service";

/** In whose name a request is made; null in the personal workspace. */
export const organizationOf = ({ headers }: FastifyRequest): string | null =>
  String(headers["x-organization-id"] ?? "") || null;

/** A request made in the name of an organisation is refused unless its sender belongs to it. */
export function organizationGuard(app: FastifyInstance, { sessions, workspaces }: Service) {
  app.addHook("preHandler", async (request) => {
    const id = organizationOf(request);
    if (id === null || !request.url.startsWith("/api/v1/")) return;
    // Sign-out must work in any state, and identity does not depend on the workspace.
    if (/^\/api\/v1\/(auth\/|users\/me(\?|$)|workspaces(\?|$))/.test(request.url)) return;
    const caller = callerOf(sessions, request);
    const workspace = workspaces.byId(id);
    if (caller?.kind === "user" && workspace && workspaces.membershipOf(workspace, caller.id)) return;
    if (caller) throw new Refusal(403, "not_org_member", "You're not a member of this workspace.");
  });
}
