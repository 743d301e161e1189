import { useDeferredValue, useEffect, useMemo, useState } from "react";
import { useSearchParams } from "react-router";
import { isMemberBlocked } from "../../account/orgAccess";
import { useMembers } from "../../account/workspaceQueries";
import type { WorkspaceMember } from "../../api/workspacesApi";
import { matchesSearch } from "../../lib/matchesSearch";
import { Button } from "../../ui/Button";
import { useGrowingList } from "../../ui/growingList";
import { SearchInput } from "../../ui/SearchInput";
import { PortalCard } from "../common/PortalCard";
import { type Column, PortalTable, SpanningRow } from "../common/PortalTable";
import { usePortal } from "../common/portalContext";
import { TabFallback } from "../common/TabFallback";
import { InviteMembersDialog } from "./InviteMembersDialog";
import { parseTime } from "./lastActive";
import { BlockedMembersSection, MemberRow, PendingInvitesSection } from "./memberRows";

const COLUMNS: readonly Column[] = [
  { label: "Members" },
  { label: "Portal role", className: "max-md:min-w-0 max-md:flex-1 md:w-[25%]" },
  { label: "Last active", className: "max-md:w-20 md:w-[16%]" },
  { label: "Status", className: "max-md:w-17 md:w-[13%]" },
  { label: "Actions", className: "md:w-12", isActions: true, isLabelHidden: true },
];

/** Each has two menus. */
const ROWS_AT_ONCE = 50;

const ownerFirstThenOldest = (a: WorkspaceMember, b: WorkspaceMember) =>
  Number(b.role === "owner") - Number(a.role === "owner") ||
  (parseTime(a.createdAt) ?? 0) - (parseTime(b.createdAt) ?? 0);

export default function WorkspaceMembersPage() {
  const { slug, can } = usePortal();
  const canManage = can("users:manage");
  const listing = useMembers(slug);
  const [search, setSearch] = useState("");
  const [isInviting, setInviting] = useState(false);

  const [params, setParams] = useSearchParams();
  useEffect(() => {
    if (!canManage || !params.has("invite")) return;
    setInviting(true);
    setParams(
      [...params].filter(([name]) => name !== "invite"),
      { replace: true },
    );
  }, [canManage, params, setParams]);

  const members = useMemo(() => {
    const all = listing.data?.members ?? [];
    const active = all.filter((member) => !isMemberBlocked(member)).sort(ownerFirstThenOldest);
    return [...active, ...all.filter(isMemberBlocked)];
  }, [listing.data]);
  // The field follows each key at once, the list of a large company a moment later.
  const query = useDeferredValue(search.trim());
  const matching = members.filter(({ name, email }) =>
    [name, email].some((text) => matchesSearch(text, query)),
  );
  const active = matching.filter((member) => !isMemberBlocked(member));
  const { count, hasMore, showMore } = useGrowingList(active.length, query, ROWS_AT_ONCE);

  if (!listing.data) return <TabFallback query={listing} errorTitle="Couldn't load members" />;

  return (
    <PortalCard
      title={`All members (${members.length})`}
      className="gap-2 pb-2"
      action={
        <div className="flex gap-2 max-sm:w-full">
          <SearchInput
            placeholder="Search"
            value={search}
            onChange={(event) => setSearch(event.target.value)}
            className="min-w-0 flex-1 sm:w-64"
            inputClassName="h-8 text-body-sm"
          />
          {canManage && (
            <Button size="sm" onClick={() => setInviting(true)}>
              Invite members
            </Button>
          )}
        </div>
      }
    >
      <PortalTable columns={COLUMNS}>
        {active.slice(0, count).map((member) => (
          <MemberRow key={member.userId} member={member} />
        ))}
        {active.length === 0 && (
          <SpanningRow kind="empty">
            {query ? "No members match your search." : "No members yet."}
          </SpanningRow>
        )}
        {hasMore && (
          <SpanningRow kind="heading">
            <Button variant="ghost" size="sm" onClick={showMore}>
              Show more members
            </Button>
          </SpanningRow>
        )}
        <PendingInvitesSection invites={listing.data.pendingInvites} />
        <BlockedMembersSection members={matching.filter(isMemberBlocked)} />
      </PortalTable>
      {isInviting && (
        <InviteMembersDialog
          slug={slug}
          blockedEmails={members.filter(isMemberBlocked).map(({ email }) => email)}
          canAssignRoles={can("settings:manage")}
          onClose={() => setInviting(false)}
        />
      )}
    </PortalCard>
  );
}
