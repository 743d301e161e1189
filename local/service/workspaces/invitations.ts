import type { InvitationPreview, PendingInvite } from "../../../web/api/workspacesApi";
import type { JsonTables } from "../core/jsonTables";
import { forbidden, notFound, Refusal } from "../core/refusal";
import { fingerprint, newId, newToken } from "../core/secrets";
import type { Person } from "../people/people";
import type { Service } from "../service";
import type { Workspace } from "./workspaces";

const INVITATION_LIFE_MS = 7 * 24 * 60 * 60 * 1000;

interface Invitation {
  id: string;
  /** Fingerprint of the token in the mailed link. */
  token: string;
  workspaceId: string;
  email: string;
  role: "admin" | "member";
  portalRoles: string[];
  inviterId: string;
  createdAt: string;
  expiresAt: number;
  status: "pending" | "revoked" | "accepted";
}

interface InvitationDeps extends Pick<Service, "people" | "workspaces" | "mail" | "origin"> {
  now?(): number;
}

export function openInvitations(
  tables: JsonTables,
  { people, workspaces, mail, origin, now = Date.now }: InvitationDeps,
) {
  const table = tables.table<Invitation>("invitations");

  const statusOf = (invitation: Invitation) =>
    invitation.status === "pending" && invitation.expiresAt <= now() ? "expired" : invitation.status;

  const byToken = (token: string) => {
    const key = fingerprint(token);
    const invitation = table.values().find((entry) => entry.token === key);
    const workspace = invitation && workspaces.byId(invitation.workspaceId);
    if (!invitation || !workspace) throw notFound("This invitation link is not valid.");
    return { invitation, workspace };
  };

  const pendingIn = (workspace: Workspace, id: string) => {
    const invitation = table.get(id);
    if (invitation?.workspaceId !== workspace.id || invitation.status !== "pending") {
      throw notFound("There is no such invitation.");
    }
    return invitation;
  };

  /** Each mail carries a link of its own; the former one stops working. */
  const post = (invitation: Omit<Invitation, "token" | "expiresAt">, workspace: Workspace): Invitation => {
    const token = newToken();
    const sent = { ...invitation, token: fingerprint(token), expiresAt: now() + INVITATION_LIFE_MS };
    table.set(sent.id, sent);
    const link = `${origin()}/invitations/accept?token=${token}`;
    const inviter = people.get(invitation.inviterId)?.name ?? "A colleague";
    mail.send({
      to: invitation.email,
      subject: `${inviter} invited you to ${workspace.name}`,
      text: `${inviter} invited you to join the workspace ${workspace.name}. Open the link to accept.`,
      link,
    });
    return sent;
  };

  return {
    invite(
      workspace: Workspace,
      inviter: Person,
      invitation: { email: string; role: "admin" | "member"; portalRoles?: string[] },
    ): Invitation {
      const email = invitation.email.trim().toLowerCase();
      const known = people.byEmail(email);
      const member = workspace.members.find(({ userId }) => userId === known?.id);
      if (member?.blockedAt) throw new Refusal(409, "member_blocked", "This person is blocked.");
      if (member) throw new Refusal(409, "already_member", "This person is a member already.");
      for (const earlier of table.values()) {
        const isSame = earlier.workspaceId === workspace.id && earlier.email === email;
        if (isSame && earlier.status === "pending") table.set(earlier.id, { ...earlier, status: "revoked" });
      }
      return post(
        {
          id: newId("invite"),
          workspaceId: workspace.id,
          email,
          role: invitation.role,
          portalRoles: invitation.portalRoles ?? [],
          inviterId: inviter.id,
          createdAt: new Date(now()).toISOString(),
          status: "pending",
        },
        workspace,
      );
    },
    resend: (workspace: Workspace, id: string) => post(pendingIn(workspace, id), workspace),
    revoke(workspace: Workspace, id: string): Invitation {
      const revoked = { ...pendingIn(workspace, id), status: "revoked" as const };
      table.set(id, revoked);
      return revoked;
    },

    pendingOf: (workspace: Workspace): PendingInvite[] =>
      table
        .values()
        .filter((entry) => entry.workspaceId === workspace.id && entry.status === "pending")
        .map((invitation) => {
          const { id, email, createdAt, expiresAt, portalRoles } = invitation;
          const sentAt = expiresAt - INVITATION_LIFE_MS;
          return { id, email, createdAt, sentAt, status: statusOf(invitation), portalRoles };
        }),

    preview(token: string): InvitationPreview {
      const { invitation, workspace } = byToken(token);
      return {
        status: statusOf(invitation),
        orgName: workspace.name,
        invitedEmail: invitation.email,
        inviterName: people.get(invitation.inviterId)?.name ?? null,
      };
    },

    accept(token: string, person: Person): Workspace {
      const { invitation, workspace } = byToken(token);
      const status = statusOf(invitation);
      if (status !== "pending") {
        throw new Refusal(410, `invitation_${status}`, "This invitation can't be accepted any more.");
      }
      if (invitation.email !== person.email) throw forbidden("This invitation was sent to someone else.");
      if (workspace.members.some(({ userId, blockedAt }) => blockedAt && userId === person.id)) {
        throw forbidden("An admin has blocked you from this workspace.");
      }
      table.set(invitation.id, { ...invitation, status: "accepted" });
      return workspaces.addMember(workspace, person.id, invitation.role, invitation.portalRoles);
    },
  };
}

export type Invitations = ReturnType<typeof openInvitations>;
