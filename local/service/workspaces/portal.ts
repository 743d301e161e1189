import type { FastifyRequest } from "fastify";
import type { PortalCapability } from "../../../web/account/orgAccess";
import { requireUser } from "../core/callerOf";
import { forbidden } from "../core/refusal";
import type { Service } from "../service";
import type { AuditLog } from "./auditLog";
import { capabilitiesOf, type Workspace } from "./workspaces";

export const WORKSPACE_API = "/api/v1/workspaces/:slug";

type PortalDeps = Pick<Service, "sessions" | "workspaces" | "announceWorkspace">;
export type Portal = ReturnType<typeof openPortal>;
export type PortalCall = ReturnType<Portal>;

export function openPortal({ sessions, workspaces, announceWorkspace }: PortalDeps, auditLog: AuditLog) {
  /** Admits a request below `WORKSPACE_API` from a member, who must hold the capability if one is named. */
  return (request: FastifyRequest, capability?: PortalCapability) => {
    const { person } = requireUser(sessions, request);
    const { slug } = request.params as { slug: string };
    const { workspace, membership } = workspaces.forMember(slug, person.id);
    /** Throws unless the caller also holds this capability. */
    const require = (needed: PortalCapability) => {
      if (!capabilitiesOf(membership).includes(needed)) throw forbidden("Your role doesn't allow this.");
    };
    /** Writes what the caller did to the audit log. */
    const audit = (action: string, detail?: string) => auditLog.add(workspace, person, action, detail);
    /** Saves the changed workspace, audits the change, and notifies its members, former ones included. */
    const commit = (changed: Workspace, action: string, detail?: string) => {
      workspaces.save(changed);
      audit(action, detail);
      const former = workspace.members.map(({ userId }) => userId);
      announceWorkspace(changed, former);
    };
    if (capability) require(capability);
    return { person, workspace, require, audit, commit };
  };
}
