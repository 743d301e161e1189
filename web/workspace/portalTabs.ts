import type { ComponentType } from "react";
import type { PortalCapability } from "../account/orgAccess";

interface PortalTab {
  segment: string;
  label: string;
  /** Absent: every management role sees the tab. */
  capability?: PortalCapability;
  load(): Promise<{ default: ComponentType }>;
}

export const PORTAL_TABS: readonly PortalTab[] = [
  { segment: "overview", label: "Overview", load: () => import("./WorkspaceOverviewRoute") },
  {
    segment: "members",
    label: "Members",
    capability: "users:read",
    load: () => import("./members/WorkspaceMembersPage"),
  },
  {
    segment: "usage",
    label: "Usage",
    capability: "usage:read",
    load: () => import("./usage/UsageAnalyticsPage"),
  },
  {
    segment: "features",
    label: "Features",
    capability: "storage:read",
    load: () => import("./features/WorkspaceFeaturesPage"),
  },
  {
    segment: "authentication",
    label: "Authentication",
    capability: "settings:read",
    load: () => import("./authentication/WorkspaceAuthenticationPage"),
  },
  {
    segment: "settings",
    label: "Settings",
    capability: "settings:read",
    load: () => import("./settings/WorkspaceSettingsPage"),
  },
];

export const visibleTabs = (can: (capability: PortalCapability) => boolean) =>
  PORTAL_TABS.filter(({ capability }) => !capability || can(capability));
