import { Navigate } from "react-router";
import { MEMBERSHIP_ROLE_LABELS, usePortal } from "./common/portalContext";
import { PersonalDashboard } from "./overview/PersonalDashboard";

/** A workspace's root. Who manages the workspace belongs on its Overview, where the layout leads them at once. */
export default function WorkspaceIndex() {
  const { slug, workspace, hasManagementRole } = usePortal();
  const { organization, membership } = workspace;
  if (hasManagementRole) return <Navigate to="overview" replace />;
  if (!organization) return <PersonalDashboard />;
  const roleLabel = MEMBERSHIP_ROLE_LABELS[membership?.role ?? ""];
  return <PersonalDashboard organization={{ orgName: organization.name, slug, roleLabel }} />;
}
