import { useQuery } from "@tanstack/react-query";
import { useEffect, useState } from "react";
import { useDataTransferUsage } from "../../account/workspaceQueries";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { usersApi } from "../../api/usersApi";
import { formatGigabytes, formatMinutes } from "../../lib/formatters";
import { launchScheme } from "../../platform/launchScheme";
import { settings } from "../../platform/settings";
import { userAtom } from "../../stores/identityState";
import { useAtomValue } from "../../stores/sharedStore";
import { PERSONAL_WORKSPACE_SLUG } from "../../stores/workspaceState";
import { Badge } from "../../ui/Badge";
import { Button } from "../../ui/Button";
import { SingleSelect } from "../../ui/SingleSelect";
import { Emphasis } from "../common/instructions";
import { PortalCard } from "../common/PortalCard";
import { Figure, UNKNOWN_FIGURE } from "../common/UsageStatCard";
import { DownloadAppCard } from "./DownloadAppCard";

const CYCLES = [
  { value: "current", label: "This cycle" },
  { value: "last", label: "Last cycle" },
] as const;
type Cycle = (typeof CYCLES)[number]["value"];

interface OrganizationContext {
  orgName: string;
  slug: string;
  roleLabel?: string;
}

/** The landing page of the personal workspace, and of an organisation's members without a management role. */
export function PersonalDashboard({ organization }: { organization?: OrganizationContext }) {
  const user = useAtomValue(userAtom);
  const userId = user?.id;
  useEffect(() => {
    if (userId) mixpanelService.track(MixpanelEvent.DashboardPageView);
  }, [userId]);

  return (
    <>
      <div className="flex flex-wrap items-center gap-x-3">
        <h1 className="min-w-0 text-h1 wrap-anywhere sm:text-heading">
          Welcome, {user?.name?.trim().split(/\s+/)[0] || "there"}!
        </h1>
        {organization?.roleLabel && <Badge variant="secondary">{organization.roleLabel}</Badge>}
      </div>
      <p className="mt-1 text-ink-muted">{user?.email}</p>
      <div className="mt-6 grid grid-cols-1 items-start gap-4 lg:grid-cols-[minmax(0,1fr)_360px]">
        <div className="grid grid-cols-1 gap-4 md:grid-cols-2">
          <UsageCard slug={organization?.slug ?? PERSONAL_WORKSPACE_SLUG} />
          <ParticipantsCard />
          <DownloadAppCard
            title="Download the Quorvane app"
            action={
              <Button variant="secondary" size="pill" onClick={launchApp}>
                Launch the app
              </Button>
            }
          />
        </div>
        {organization && (
          <PortalCard>
            <p className="text-ink-muted">
              You are part of the <Emphasis>{organization.orgName}</Emphasis> workspace. Please contact your
              admin or workspace owner for more details.
            </p>
          </PortalCard>
        )}
      </div>
    </>
  );
}

function launchApp(): void {
  mixpanelService.track(MixpanelEvent.DashboardLaunchApp);
  void launchScheme(`${settings.desktopScheme}://`);
}

function useCycle(event: MixpanelEvent) {
  const [cycle, setCycle] = useState<Cycle>("current");
  const changeCycle = (next: Cycle) => {
    mixpanelService.track(event, { cycle: next });
    setCycle(next);
  };
  return [cycle, changeCycle] as const;
}

function UsageCard({ slug }: { slug: string }) {
  const [cycle, setCycle] = useCycle(MixpanelEvent.DashboardToggleUsageCycle);
  const { usage } = useDataTransferUsage(slug, cycle);
  const rows = {
    "Data Published": usage ? `${formatGigabytes(usage.gbSentAsPublisher ?? 0)} / ∞` : UNKNOWN_FIGURE,
    "Time Published": usage ? formatMinutes(usage.minutesPublished) : UNKNOWN_FIGURE,
    "Watch Time": usage ? formatMinutes(usage.minutesWatchedByViewers) : UNKNOWN_FIGURE,
  };
  return (
    <PortalCard title="Usage" className="md:row-span-2">
      <Figure value={usage ? String(Math.round(usage.gbReceivedByViewers ?? 0)) : UNKNOWN_FIGURE} />
      <dl className="mt-auto">
        {Object.entries(rows).map(([label, value]) => (
          <div key={label} className="flex justify-between gap-4 border-t border-line py-3">
            <dt className="text-ink-muted">{label}</dt>
            <dd className="font-medium">{value}</dd>
          </div>
        ))}
      </dl>
      <UsageCyclePicker value={cycle} onChange={setCycle} />
    </PortalCard>
  );
}

function ParticipantsCard() {
  const [cycle, setCycle] = useCycle(MixpanelEvent.DashboardToggleViewersCycle);
  const { data } = useQuery({
    queryKey: ["unique-viewers", cycle],
    queryFn: () => usersApi.getUniqueViewers(cycle),
  });
  return (
    <PortalCard title="Unique participants">
      <Figure value={data?.total.toLocaleString() ?? UNKNOWN_FIGURE} />
      <UsageCyclePicker value={cycle} onChange={setCycle} />
    </PortalCard>
  );
}

interface UsageCyclePickerProps {
  value: Cycle;
  onChange: (cycle: Cycle) => void;
}

function UsageCyclePicker({ value, onChange }: UsageCyclePickerProps) {
  return (
    <SingleSelect
      ariaLabel="Usage cycle"
      options={CYCLES}
      value={value}
      onChange={onChange}
      className="h-8 w-auto self-start bg-transparent text-body-sm font-medium"
      contentClassName="w-36"
    />
  );
}
