import { type ComponentProps, useState } from "react";
import { Link } from "react-router";
import { isMemberBlocked } from "../../account/orgAccess";
import { useDataTransferred, useMembers, useWorkspaceUsage } from "../../account/workspaceQueries";
import { workspacePath } from "../../account/workspaceSelection";
import { SERVER_UNREACHABLE_TEXT } from "../../api/errors";
import type { WorkspaceMember } from "../../api/workspacesApi";
import { buttonVariants } from "../../ui/Button";
import { mergeClassNames } from "../../ui/mergeClassNames";
import { InfoPopover } from "../common/InfoPopover";
import { MemberIdentity } from "../common/MemberIdentity";
import { EmptyState, PortalCard } from "../common/PortalCard";
import { usePortal } from "../common/portalContext";
import { UNKNOWN_FIGURE, UsageStatCard } from "../common/UsageStatCard";
import { compareByLastActive, formatLastActive } from "../members/lastActive";
import { DataTransferChart, RangeSelect, TransferLegend } from "../usage/charts";
import { DEFAULT_RANGE, rangeOption } from "../usage/dataTransferChart";
import { DownloadAppCard } from "./DownloadAppCard";

const RECENT_MEMBERS = 5;

export function WorkspaceOverview() {
  const { slug, can } = usePortal();
  const usage = useWorkspaceUsage(slug, "cycle").data;
  const canReadUsers = can("users:read");
  const members = useMembers(slug, canReadUsers);
  const active = members.data?.members.filter((member) => !isMemberBlocked(member));
  const isNew = canReadUsers && usage?.hasAnyUsage === false && active !== undefined && active.length <= 1;
  const { activePublishers = 0, publisherHours = 0, uniqueParticipants = 0 } = usage?.totals ?? {};
  const figure = (count: number) => (usage ? count.toLocaleString() : UNKNOWN_FIGURE);

  return (
    <div className="flex flex-col gap-4">
      {isNew && <WelcomeCard />}
      <DownloadAppCard title="Download the app" />
      <div className="grid gap-4 sm:grid-cols-3">
        <OverviewStatCard
          label={activePublishers === 1 ? "Active presenter" : "Active presenters"}
          value={figure(activePublishers)}
          info="People who presented at least once in the current usage cycle."
          isInfoNarrow
        />
        <OverviewStatCard
          label="Presentation hours"
          value={figure(publisherHours)}
          unit="h"
          info="Hours of presenting used in the current usage cycle."
        />
        <OverviewStatCard
          label={uniqueParticipants === 1 ? "Unique participant" : "Unique participants"}
          value={figure(uniqueParticipants)}
          info="Unique viewers in the current usage cycle. Each person counts once."
        />
      </div>
      <DataTransferCard slug={slug} />
      {canReadUsers && <RecentActivityCard members={active} hasFailed={members.isError} />}
    </div>
  );
}

interface OverviewStatCardProps extends ComponentProps<typeof UsageStatCard> {
  info?: string;
  isInfoNarrow?: boolean;
}

function OverviewStatCard({ info, isInfoNarrow, ...card }: OverviewStatCardProps) {
  const popover = info && <InfoPopover label={card.label} text={info} isNarrow={isInfoNarrow} />;
  return <UsageStatCard {...card} info={popover} />;
}

function WelcomeCard() {
  const { slug, can } = usePortal();
  return (
    <PortalCard className="gap-x-12 sm:flex-row sm:items-center sm:justify-between">
      <div className="flex max-w-2xl flex-col gap-1">
        <h2 className="text-h3">Welcome to Quorvane</h2>
        <p className="text-ink-muted">
          Your workspace is ready. Invite your team and assign people as presenters to get started. (A
          presenter is an admin or a participant who's been given permission to present media.)
        </p>
      </div>
      {can("users:manage") && (
        <Link to={`${workspacePath(slug)}/members?invite=1`} className={mergeClassNames(buttonVariants())}>
          Invite members
        </Link>
      )}
    </PortalCard>
  );
}

function DataTransferCard({ slug }: { slug: string }) {
  const [range, setRange] = useState(DEFAULT_RANGE);
  const { data, isError } = useDataTransferred(slug, range);
  const points = data?.points ?? [];
  const hasData = points.some(({ uploadBytes, downloadBytes }) => uploadBytes > 0 || downloadBytes > 0);
  return (
    <PortalCard
      title={`Data transferred ${rangeOption(range).label.toLowerCase()}`}
      subtitle={<TransferLegend />}
      action={<RangeSelect value={range} onChange={setRange} />}
      className="gap-5"
    >
      <div className="flex h-100 flex-col">
        {hasData && <DataTransferChart points={points} />}
        {!data && isError && <EmptyState title="Couldn't load the data" text={SERVER_UNREACHABLE_TEXT} />}
        {!hasData && data && (
          <EmptyState
            title="No data yet"
            text="Once your team starts publishing, upload and download activity shows up here."
          />
        )}
      </div>
    </PortalCard>
  );
}

interface RecentActivityCardProps {
  /** Undefined until the listing has loaded. */
  members: WorkspaceMember[] | undefined;
  hasFailed: boolean;
}

function RecentActivityCard({ members, hasFailed }: RecentActivityCardProps) {
  const { slug, workspace } = usePortal();
  const recent = [...(members ?? [])].sort(compareByLastActive).slice(0, RECENT_MEMBERS);
  return (
    <PortalCard
      title="Recent activity"
      className="gap-2 pb-3"
      action={
        <Link
          to={`${workspacePath(slug)}/members`}
          className={mergeClassNames(buttonVariants({ variant: "secondary", size: "pill" }))}
        >
          View all
        </Link>
      }
    >
      {!members && hasFailed && <EmptyState title="Couldn't load members" text={SERVER_UNREACHABLE_TEXT} />}
      {members?.length === 0 ? (
        <EmptyState
          title="No members yet"
          text={`Invite teammates to ${workspace.organization?.name} to fill out your team`}
        />
      ) : (
        <ul aria-label="Recent activity" className="grid grid-cols-1">
          {recent.map((member) => (
            <RecentMemberRow key={member.userId} member={member} />
          ))}
        </ul>
      )}
    </PortalCard>
  );
}

function RecentMemberRow({ member }: { member: WorkspaceMember }) {
  return (
    <li className="relative flex items-center justify-between gap-3 py-3 before:absolute before:top-0 before:right-0 before:left-11 before:border-line not-first:before:border-t">
      <MemberIdentity member={member} detail={member.email} />
      <span className="shrink-0 text-body-xs text-ink-muted">{formatLastActive(member.lastActiveAt)}</span>
    </li>
  );
}
