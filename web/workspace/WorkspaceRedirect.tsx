import { Navigate, useLocation } from "react-router";
import { useWorkspaces } from "../account/workspaceQueries";
import { pickLandingWorkspacePath } from "../account/workspaceSelection";
import { useAtomValue } from "../stores/sharedStore";
import { storedWorkspaceSlugAtom } from "../stores/workspaceState";
import { LoadingView } from "../ui/LoadingView";
import { useBouncedSlugs, usePortalDetour } from "./portalNavigation";
import { WorkspaceLoadError } from "./WorkspaceLoadError";

/** Leads to the workspace the person last worked in. */
export default function WorkspaceRedirect() {
  const { search } = useLocation();
  const detour = usePortalDetour();
  const bounced = useBouncedSlugs();
  const lastSlug = useAtomValue(storedWorkspaceSlugAtom);
  const { data: workspaces, isError, refetch } = useWorkspaces(detour === null);
  if (detour) return <Navigate to={detour} replace />;
  const path = workspaces && pickLandingWorkspacePath(workspaces, lastSlug, bounced);
  if (path) return <Navigate to={path + search} replace state={{ bounced }} />;
  if (isError || workspaces) return <WorkspaceLoadError onRetry={() => void refetch()} />;
  return <LoadingView />;
}
