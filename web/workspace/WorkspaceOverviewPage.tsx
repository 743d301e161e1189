import { Navigate, useNavigate, useParams } from "react-router";
import { SignOutButton } from "../account/SignOutButton";
import { WorkspaceSwitcher } from "../account/WorkspaceSwitcher";
import { useWorkspace } from "../account/workspaceQueries";
import { workspacePath } from "../account/workspaceSelection";
import { MixpanelEvent } from "../analytics/events";
import { isForbiddenOrNotFound } from "../api/errors";
import { currentIdentityAtom } from "../stores/identityState";
import { useAtomValue } from "../stores/sharedStore";
import { Badge } from "../ui/Badge";
import { LoadingView } from "../ui/LoadingView";
import { LogoSignature } from "../ui/LogoSignature";
import { ThemeMenu } from "../ui/ThemeMenu";
import { useBouncedSlugs, usePortalDetour } from "./portalNavigation";
import { WorkspaceLoadError } from "./WorkspaceLoadError";

export default function WorkspaceOverviewPage() {
  const { workspace: slug = "" } = useParams();
  const navigate = useNavigate();
  const detour = usePortalDetour();
  const bounced = useBouncedSlugs();
  const { data: workspace, error, refetch } = useWorkspace(slug, detour === null);
  const identity = useAtomValue(currentIdentityAtom);
  if (detour) return <Navigate to={detour} replace />;
  if (isForbiddenOrNotFound(error) && !bounced.includes(slug)) {
    return <Navigate to="/home" replace state={{ bounced: [...bounced, slug] }} />;
  }
  if (!workspace) return error ? <WorkspaceLoadError onRetry={() => void refetch()} /> : <LoadingView />;

  const role = workspace.membership?.role;
  return (
    <div className="mx-auto flex min-h-screen max-w-[1200px] flex-col gap-8 px-6 py-5">
      <header className="flex flex-wrap items-center justify-between gap-4">
        <LogoSignature className="w-48" />
        <div className="flex items-center gap-3">
          <WorkspaceSwitcher
            currentSlug={workspace.slug}
            event={MixpanelEvent.WebappSwitchWorkspace}
            onSwitch={(entry) => void navigate(workspacePath(entry.slug))}
          />
          <SignOutButton />
          <ThemeMenu />
        </div>
      </header>
      <main>
        <h1 className="flex items-center gap-3 text-heading">
          {workspace.organization?.name ?? "Personal workspace"}
          {role && <Badge className="capitalize">{role}</Badge>}
        </h1>
        {identity && <p className="mt-2 text-ink-muted">Signed in as {identity.email ?? identity.name}</p>}
      </main>
    </div>
  );
}
