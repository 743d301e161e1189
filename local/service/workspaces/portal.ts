import type { FastifyRequest } from "fastify";
import type { PortalCapability } from "../../../web/account/orgAccess";
import { requireUser } from "../core/callerOf";
import { forbidden } from "../core/refusal";
import type { Person } from "../people/people";
import type { Service } from "../service";
import type { AuditLog } from "./auditLog";
import { capabilitiesOf, type Workspace } from "./workspaces";

export const WORKSPACE_API = "/api/v1/workspaces/:slug";

export interface PortalCall {
  person: Person;
  workspace: Workspace;
  /** Throws unless the caller also holds this capability. */
  require(capability: PortalCapability): void;
  /** Writes what the caller did to the audit log. */
  audit(action: string, detail?: string): void;
  /** Saves the changed workspace, audits the change, and notifies its members, former ones included. */
  commit(changed: Workspace, action: string, detail?: string): void;
}

/** Admits a request below `WORKSPACE_API` from a member, who must hold the capability if one is named. */
export type Portal = (request: FastifyRequest, capability?: PortalCapability) => PortalCall;

type PortalDeps = Pick<Service, "sessions" | "workspaces" | "announceWorkspace">;

export function openPortal(
  { sessions, workspaces, announceWorkspace }: PortalDeps,
  auditLog: AuditLog,
): Portal {
  return (request, capability) => {
    const { person } = requireUser(sessions, request);
    const { workspace, membership } = workspaces.forMember(
      (request.params as { slug: string }).slug,
      person.id,
    );
    const call: PortalCall = {
      person,
      workspace,
      require(needed) {
        if (!capabilitiesOf(membership).includes(needed)) throw forbidden("Your role doesn't allow this.");
      },
      audit: (action, detail) => auditLog.add(workspace, person, action, detail),
      commit(changed, action, detail) {
        workspaces.save(changed);
        call.audit(action, detail);
        announceWorkspace(
          changed,
          workspace.members.map(({ userId }) => userId),
        );
      },
    };
    if (capability) call.require(capability);
    return call;
  };
}
