import { useNavigate, useParams } from "react-router";
import { MixpanelEvent } from "../analytics/events";
import { SignOutButton } from "../session/SignOutButton";
import { useCurrentWorkspace } from "../session/useCurrentWorkspace";
import { WorkspaceSwitcher } from "../session/WorkspaceSwitcher";
import { useWorkspace } from "../session/workspaceQueries";
import { workspacePath } from "../session/workspaceSelection";
import { currentIdentityAtom } from "../stores/identityState";
import { useAtomValue } from "../stores/sharedStore";
import { Badge } from "../ui/Badge";
import { LoadingView } from "../ui/LoadingView";
import { LogoSignature } from "../ui/LogoSignature";
import { ThemeMenu } from "../ui/ThemeMenu";
import { WorkspaceLoadError } from "./WorkspaceLoadError";

export default function WorkspaceOverviewPage() {
  const { workspace: slug } = useParams();
  const navigate = useNavigate();
  useCurrentWorkspace();
  const { data: workspace, isError, refetch } = useWorkspace(slug);
  const identity = useAtomValue(currentIdentityAtom);
  if (isError) return <WorkspaceLoadError onRetry={() => void refetch()} />;
  if (!workspace) return <LoadingView />;

  const role = workspace.membership?.role;
  return (
    <div className="mx-auto flex min-h-screen max-w-[1200px] flex-col gap-8 px-6 py-5">
      <header className="flex items-center justify-between">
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
