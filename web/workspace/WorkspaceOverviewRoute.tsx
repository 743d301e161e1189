import { Navigate } from "react-router";
import { usePortal } from "./common/portalContext";
import { WorkspaceOverview } from "./overview/WorkspaceOverview";

/** The Overview tab. Who doesn't manage the workspace belongs on its root, where the layout leads them at once. */
export default function WorkspaceOverviewRoute() {
  return usePortal().hasManagementRole ? <WorkspaceOverview /> : <Navigate to=".." relative="path" replace />;
}
