import { Navigate, useLocation, useNavigate } from "react-router";
import { useListedSlug, useWorkspaceSlug } from "../account/useCurrentWorkspace";
import { WorkspaceLoadError } from "../account/WorkspaceLoadError";
import { useWorkspaces } from "../account/workspaceQueries";
import { pickLandingWorkspacePath, workspacePath } from "../account/workspaceSelection";
import { useFirstLoad } from "../stores/queryClient";
import { PERSONAL_WORKSPACE_SLUG } from "../stores/workspaceState";
import { LoadingView } from "../ui/LoadingView";
import { useBouncedSlugs, usePortalDetour } from "./portalNavigation";

/** Leads to the workspace the user last worked in. */
export default function WorkspaceRedirect() {
  const { pathname, search } = useLocation();
  const navigate = useNavigate();
  const detour = usePortalDetour();
  const bounced = useBouncedSlugs();
  const { slug: storedSlug } = useWorkspaceSlug();
  const list = useWorkspaces(detour === null);
  const lastSlug = useListedSlug(list.data)(storedSlug);
  const isLoading = useFirstLoad(list);
  if (detour) return <Navigate to={detour} replace />;
  if (isLoading) return <LoadingView />;
  const { data: workspaces, refetch } = list;

  // With an empty list there is nothing to set up either; the personal workspace always opens.
  const lastResort = bounced.length === 0 ? workspacePath(PERSONAL_WORKSPACE_SLUG) : null;
  const path = workspaces && (pickLandingWorkspacePath(workspaces, lastSlug, bounced) ?? lastResort);
  if (path) return <Navigate to={path + search} replace state={{ bounced }} />;

  const retry = async () => {
    await refetch();
    // The history keeps the bounced list even over a reload: only dropping it gives them another chance.
    await navigate(pathname + search, { replace: true });
  };
  return <WorkspaceLoadError onRetry={retry} />;
}
