import { ChevronDown } from "lucide-react";
import { memo, useId, useState } from "react";
import { PORTAL_ROLE_OPTIONS, summarizePortalRoles } from "../../account/orgAccess";
import {
  useBlockMember,
  useRemoveMember,
  useResendInvitation,
  useRevokeInvitation,
  useSetPortalRole,
  useUnblockMember,
} from "../../account/workspaceQueries";
import type { PendingInvite, WorkspaceMember } from "../../api/workspacesApi";
import { Avatar } from "../../ui/Avatar";
import { Badge } from "../../ui/Badge";
import { Button } from "../../ui/Button";
import {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuTrigger,
} from "../../ui/DropdownMenu";
import { toast } from "../../ui/toast";
import { displayName, MemberAvatar, MemberIdentity } from "../common/MemberIdentity";
import { ConfirmRequestDialog } from "../common/PortalDialog";
import { ActionsMenu, PortalRow, SpanningRow, Status } from "../common/PortalTable";
import { usePortal } from "../common/portalContext";
import { reportFailure } from "../common/reportFailure";
import { formatInviteAge, formatLastActive } from "./lastActive";

// A row is often gone when its request ends. `mutateAsync` still settles then; the callbacks of `mutate` would not run.

const OWNER_LOCKED_ROLES = ["org_admin"];
const REJOIN_NOTE =
  "\nIf new members are added automatically, their next single sign-on brings them back: block them to prevent it.";
const NOTHING = <span className="text-ink-muted">—</span>;
const SSO_BADGE = <Badge variant="secondary">SSO</Badge>;

/** Of thousands of members, only those that have changed are rendered again. */
export const MemberRow = memo(function MemberRow({ member }: { member: WorkspaceMember }) {
  const { slug, workspace, can } = usePortal();
  const remove = useRemoveMember(slug);
  const block = useBlockMember(slug);
  const name = displayName(member);
  const isOwner = member.role === "owner";
  const roles = member.portalRoles ?? [];
  const canManageRoles = can("settings:manage");
  const canAct = can("users:manage") && !isOwner && (canManageRoles || !roles.includes("org_admin"));

  const actions = [
    {
      label: "Remove from workspace",
      run: () =>
        remove
          .mutateAsync([member.userId])
          .then(() =>
            toast.info(
              "Member removed",
              `${name} is no longer in ${workspace.organization?.name ?? "this workspace"}.${member.sso ? REJOIN_NOTE : ""}`,
            ),
          )
          .catch(reportFailure("Could not remove member")),
    },
    {
      label: "Block from workspace",
      run: () =>
        block
          .mutateAsync([member.userId])
          .then(() => toast.info("Member blocked"))
          .catch(reportFailure("Could not block member")),
    },
  ];

  return (
    <PortalRow>
      <MemberIdentity
        member={member}
        detail={member.email}
        badges={
          <>
            {isOwner && <Badge variant="secondary">Owner</Badge>}
            {member.sso && SSO_BADGE}
          </>
        }
      />
      {canManageRoles ? (
        <PortalRolePicker member={member} roles={roles} lockedRoles={isOwner ? OWNER_LOCKED_ROLES : []} />
      ) : (
        <RoleSummary roles={roles} />
      )}
      <span>{formatLastActive(member.lastActiveAt)}</span>
      <Status tone="success">Active</Status>
      {canAct && <ActionsMenu subject={name} actions={actions} />}
    </PortalRow>
  );
});

function RoleSummary({ roles, id }: { roles: readonly string[]; id?: string }) {
  return (
    <span id={id} className={`block truncate ${roles.length === 0 ? "text-ink-muted" : ""}`}>
      {summarizePortalRoles(roles)}
    </span>
  );
}

interface PortalRolePickerProps {
  member: WorkspaceMember;
  roles: readonly string[];
  lockedRoles: readonly string[];
}

function PortalRolePicker({ member, roles, lockedRoles }: PortalRolePickerProps) {
  const summaryId = useId();
  const setRole = useSetPortalRole(usePortal().slug);
  const change = (role: string, granted: boolean) =>
    setRole
      .mutateAsync([member.userId, role, granted])
      .catch(reportFailure(granted ? "Could not grant access" : "Could not revoke access"));

  return (
    <DropdownMenu modal={false}>
      <DropdownMenuTrigger asChild>
        <Button
          variant="ghost"
          size="sm"
          aria-label={`Change role for ${displayName(member)}`}
          aria-describedby={summaryId}
          className="-mx-2 -my-1.5 flex max-w-[calc(100%+16px)] gap-1.5 border-0 px-2 text-body-md font-normal"
        >
          <RoleSummary id={summaryId} roles={roles} />
          <ChevronDown size={16} className="text-ink-muted" />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start">
        {PORTAL_ROLE_OPTIONS.map(({ value, label }) => (
          <DropdownMenuCheckboxItem
            key={value}
            checked={roles.includes(value)}
            disabled={lockedRoles.includes(value)}
            onSelect={(event) => event.preventDefault()}
            onCheckedChange={(granted) => void change(value, granted)}
          >
            {label}
          </DropdownMenuCheckboxItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

export function PendingInvitesSection({ invites }: { invites: readonly PendingInvite[] }) {
  const { slug, can } = usePortal();
  const resend = useResendInvitation(slug);
  const revoke = useRevokeInvitation(slug);
  const [toCancel, setToCancel] = useState<PendingInvite | null>(null);
  if (invites.length === 0) return null;

  const actionsFor = (invite: PendingInvite) => [
    {
      label: "Resend invite",
      run: () =>
        resend
          .mutateAsync([invite.id])
          .then(() => toast.info("Invitation resent"))
          .catch(reportFailure("Could not resend invitation")),
    },
    { label: "Cancel invite", run: () => setToCancel(invite) },
  ];
  const cancel = ({ id }: PendingInvite) =>
    revoke
      .mutateAsync([id])
      .then(() => toast.info("Invitation cancelled"))
      .catch(reportFailure("Could not cancel invitation"))
      // Another one may be asked about by now.
      .finally(() => setToCancel((asked) => (asked?.id === id ? null : asked)));

  return (
    <>
      <SpanningRow kind="heading">Pending invites ({invites.length})</SpanningRow>
      {invites.map((invite) => (
        <PortalRow key={invite.id}>
          <MemberIdentity
            member={invite}
            avatar={<Avatar />}
            badges={
              can("users:manage") && <ActionsMenu subject={invite.email} actions={actionsFor(invite)} />
            }
            detail={formatInviteAge(invite.sentAt ?? invite.createdAt)}
          />
          <RoleSummary roles={invite.portalRoles ?? []} />
          {NOTHING}
          {invite.status === "expired" ? (
            <Status tone="off">Expired</Status>
          ) : (
            <Status tone="warning">Invited</Status>
          )}
        </PortalRow>
      ))}
      {toCancel && (
        <ConfirmRequestDialog
          title="Cancel invite"
          confirmLabel="Cancel invite"
          onConfirm={() => cancel(toCancel)}
          onClose={() => setToCancel(null)}
        >
          Cancel the invite to {toCancel.email}? The invite link will stop working. You can invite them again
          later.
        </ConfirmRequestDialog>
      )}
    </>
  );
}

export function BlockedMembersSection({ members }: { members: readonly WorkspaceMember[] }) {
  const { slug, can } = usePortal();
  const unblock = useUnblockMember(slug);
  if (members.length === 0) return null;

  const actionsFor = ({ userId }: WorkspaceMember) => [
    {
      label: "Unblock",
      run: () =>
        unblock
          .mutateAsync([userId])
          .then(() => toast.info("Member unblocked", "Invite them if you want them back in the workspace."))
          .catch(reportFailure("Could not unblock member")),
    },
  ];

  return (
    <>
      <SpanningRow kind="heading">Blocked members ({members.length})</SpanningRow>
      {members.map((member) => (
        <PortalRow key={member.userId}>
          <MemberIdentity
            member={member}
            avatar={<MemberAvatar member={member} className="opacity-70 grayscale" />}
            badges={
              <>
                {member.sso && SSO_BADGE}
                {can("users:manage") && (
                  <ActionsMenu subject={displayName(member)} actions={actionsFor(member)} />
                )}
              </>
            }
            detail={`Blocked ${formatLastActive(member.blockedAt).replace("Just now", "just now")}`}
          />
          {NOTHING}
          {NOTHING}
          <Status tone="off">Blocked</Status>
        </PortalRow>
      ))}
    </>
  );
}
