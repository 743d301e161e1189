import { type ReactNode, useState } from "react";
import { useWorkspaceUsage } from "../../account/workspaceQueries";
import type { MemberUsageRow as MemberUsage } from "../../api/workspacesApi";
import { LoadMoreSentinel, useGrowingList } from "../../ui/growingList";
import { MemberIdentity } from "../common/MemberIdentity";
import { EmptyState, PortalCard } from "../common/PortalCard";
import { type Column, PortalRow, PortalTable } from "../common/PortalTable";
import { usePortal } from "../common/portalContext";
import { TabFallback } from "../common/TabFallback";
import { UsageStatCard } from "../common/UsageStatCard";
import { DataChart, PublishHoursChart, RangeSelect, TransferLegend } from "./charts";
import { DEFAULT_RANGE, formatBytesShort, rangeOption, splitBytes } from "./dataTransferChart";

const FIGURES = "max-md:w-[45%] md:w-[17%] md:text-right";
const COLUMNS: readonly Column[] = [
  { label: "Members" },
  { label: "Presentation hours", className: FIGURES },
  { label: "Upload data used", className: FIGURES },
  { label: "Download data used", className: FIGURES },
  { label: "Number of sessions", className: FIGURES },
];

export default function UsageAnalyticsPage() {
  const [range, setRange] = useState(DEFAULT_RANGE);
  const query = useWorkspaceUsage(usePortal().slug, range);
  const usage = query.data;
  const { count, hasMore, showMore } = useGrowingList(usage?.members.length ?? 0, String(range));
  const hasFailed = query.isError || (query.isPlaceholderData && query.errorUpdateCount > 0);
  if (!usage || hasFailed) return <TabFallback query={query} errorTitle="Couldn't load usage data" />;

  const { label, window } = rangeOption(range);
  return (
    <div className="flex flex-col gap-4">
      <div className="flex items-center justify-between gap-4">
        <h2 className="text-h3">Usage analytics</h2>
        <RangeSelect value={range} onChange={setRange} />
      </div>
      <div className="grid gap-4 sm:grid-cols-3">
        <UsageStatCard
          label="Presentation hours"
          value={usage.totals.publisherHours.toLocaleString()}
          unit="h"
        />
        <UsageStatCard label="Upload data" {...splitBytes(usage.totals.dataUpBytes)} />
        <UsageStatCard label="Download data" {...splitBytes(usage.totals.dataDownBytes)} />
      </div>
      {usage.hasAnyUsage ? (
        <>
          <div className="grid gap-4 lg:grid-cols-2">
            <ChartCard
              title={`Presentation hours ${window}`}
              chart={<PublishHoursChart series={usage.publishHoursSeries} />}
            />
            <ChartCard
              title={`Data ${label.toLowerCase()}`}
              action={<TransferLegend />}
              chart={<DataChart series={usage.dataSeries} />}
            />
          </div>
          <PortalCard title="Usage by member" className="gap-1 pb-2">
            <PortalTable columns={COLUMNS}>
              {usage.members.slice(0, count).map((member) => (
                <MemberUsageRow key={member.userId} member={member} />
              ))}
            </PortalTable>
            {hasMore && <LoadMoreSentinel key={count} onReached={showMore} />}
          </PortalCard>
        </>
      ) : (
        <PortalCard>
          <EmptyState
            title="No usage recorded yet"
            text="Check back after your first meeting using Quorvane."
          />
        </PortalCard>
      )}
    </div>
  );
}

interface ChartCardProps {
  title: string;
  action?: ReactNode;
  chart: ReactNode;
}

function ChartCard({ chart, ...head }: ChartCardProps) {
  return <PortalCard {...head}>{chart}</PortalCard>;
}

function MemberUsageRow({ member }: { member: MemberUsage }) {
  return (
    <PortalRow>
      <MemberIdentity member={member} />
      <span>{member.publisherHours}h</span>
      <span>{formatBytesShort(member.dataUpBytes)}</span>
      <span>{formatBytesShort(member.dataDownBytes)}</span>
      <span>{member.sessions}</span>
    </PortalRow>
  );
}
