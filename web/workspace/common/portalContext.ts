import { useOutletContext } from "react-router";
import type { PortalCapability } from "../../account/orgAccess";
import type { WorkspaceRecord } from "../../api/workspacesApi";

/** What the layout hands to the tab page. A page is rendered only once its workspace has loaded. */
export interface PortalContext {
  slug: string;
  workspace: WorkspaceRecord;
  hasManagementRole: boolean;
  canManage: boolean;
  /** Always false without a management role. */
  can(capability: PortalCapability): boolean;
}

export const usePortal = () => useOutletContext<PortalContext>();

export const MEMBERSHIP_ROLE_LABELS: Record<string, string> = {
  owner: "Owner",
  admin: "Admin",
  member: "Member",
};
