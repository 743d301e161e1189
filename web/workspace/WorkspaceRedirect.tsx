import { Navigate } from "react-router";
import { useWorkspaces } from "../session/workspaceQueries";
import { pickLandingWorkspacePath } from "../session/workspaceSelection";
import { useAtomValue } from "../stores/sharedStore";
import { storedWorkspaceSlugAtom } from "../stores/workspaceState";
import { LoadingView } from "../ui/LoadingView";
import { WorkspaceLoadError } from "./WorkspaceLoadError";

/** Leads to the workspace the person last worked in. */
export default function WorkspaceRedirect() {
  const lastSlug = useAtomValue(storedWorkspaceSlugAtom);
  const { data: workspaces, isError, refetch } = useWorkspaces();
  const path = workspaces && pickLandingWorkspacePath(workspaces, lastSlug);
  if (path) return <Navigate to={path} replace />;
  if (isError || workspaces) return <WorkspaceLoadError onRetry={() => void refetch()} />;
  return <LoadingView />;
}
