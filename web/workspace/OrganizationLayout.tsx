import { type ReactNode, useEffect } from "react";
import { Navigate, NavLink, Outlet, useLocation, useParams } from "react-router";
import { summarizePortalRoles } from "../account/orgAccess";
import { SignOutButton } from "../account/SignOutButton";
import { useSupportChat } from "../account/useSupportChat";
import { WorkspaceLoadError } from "../account/WorkspaceLoadError";
import { WorkspaceSwitcher } from "../account/WorkspaceSwitcher";
import { useRefreshOnReturn, useWorkspace, useWorkspaces } from "../account/workspaceQueries";
import { workspacePath } from "../account/workspaceSelection";
import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import { isForbiddenOrNotFound } from "../api/errors";
import { AppRoute } from "../platform/routePaths";
import { useFirstLoad } from "../stores/queryClient";
import { Badge } from "../ui/Badge";
import { Button } from "../ui/Button";
import { DialogManager } from "../ui/DialogManager";
import { PageBoundary } from "../ui/LazyPages";
import { LoadingView } from "../ui/LoadingView";
import { LogoSignature } from "../ui/LogoSignature";
import { ThemeMenu } from "../ui/ThemeMenu";
import { MEMBERSHIP_ROLE_LABELS, type PortalContext } from "./common/portalContext";
import { TabLoading } from "./common/TabFallback";
import { decidePortalView, type PortalRequest } from "./decidePortalView";
import { useBouncedSlugs, usePortalDetour } from "./portalNavigation";
import { PORTAL_TABS, visibleTabs } from "./portalTabs";

const PREFETCH_IDLE_TIMEOUT_MS = 2000;
const PREFETCH_FALLBACK_DELAY_MS = 300;

export default function OrganizationLayout() {
  const { workspace: slug = "" } = useParams();
  const { pathname, search } = useLocation();
  const tab = pathname.split("/")[3] || undefined;
  const detour = usePortalDetour();
  const bounced = useBouncedSlugs();
  const list = useWorkspaces(detour === null);
  const record = useWorkspace(slug, detour === null);
  const [isListLoading, isRecordLoading] = [useFirstLoad(list), useFirstLoad(record)];
  const isSentToLogin = detour?.startsWith(AppRoute.LOGIN);
  useEffect(() => {
    if (isSentToLogin) mixpanelService.track(MixpanelEvent.DashboardRedirectToLogin);
  }, [isSentToLogin]);
  if (detour) return <Navigate to={detour} replace />;

  const workspaces = list.data ?? (isListLoading ? "loading" : []);
  const view = decidePortalView({
    slug,
    tab,
    bounced,
    workspaces,
    workspace: recordState(record, isRecordLoading),
  });
  switch (view.kind) {
    case "loading":
      return <LoadingView />;
    case "error":
      return <WorkspaceLoadError onRetry={record.refetch} />;
    case "bounce":
      return <Navigate to="/home" replace state={{ bounced: [...bounced, slug] }} />;
    case "redirect":
      return <Navigate to={view.to + search} replace state={{ bounced }} />;
    case "page":
      return (
        <PortalFrame slug={slug}>
          {view.context.hasManagementRole && <PortalHeading {...view.context} tab={tab} />}
          <main key={`${slug}/${tab}`} className="mt-6">
            <PageBoundary fallback={<TabLoading />}>
              <Outlet context={view.context} />
            </PageBoundary>
          </main>
        </PortalFrame>
      );
  }
}

/** A cached record outlives a failed refetch, but not a refusal: the user may just have lost the workspace. */
function recordState(
  { data, error, isFetching }: ReturnType<typeof useWorkspace>,
  isLoading: boolean,
): PortalRequest["workspace"] {
  if (isForbiddenOrNotFound(error)) return isFetching ? "loading" : "refused";
  return data ?? (isLoading ? "loading" : "failed");
}

function PortalFrame({ slug, children }: { slug: string; children: ReactNode }) {
  useRefreshOnReturn(slug);
  const { hasSupport, showSupport } = useSupportChat();
  return (
    <div className="mx-auto max-w-[1248px] px-4 pb-8 sm:px-6">
      <header className="flex h-18 items-center gap-2">
        <LogoSignature className="mr-auto w-28 shrink-0 sm:w-40" />
        <WorkspaceSwitcher
          currentSlug={slug}
          className="w-auto max-w-56 min-w-0 shrink bg-transparent text-body-sm font-medium"
        />
        {hasSupport && (
          <Button variant="ghost" size="sm" className="max-sm:hidden" onClick={showSupport}>
            Contact support
          </Button>
        )}
        <SignOutButton />
        <ThemeMenu />
      </header>
      {children}
      <DialogManager />
    </div>
  );
}

const revealTab = (link: HTMLElement | null) =>
  void link?.scrollIntoView({ block: "nearest", inline: "nearest" });

function PortalHeading({ slug, workspace, can, tab }: PortalContext & { tab: string | undefined }) {
  const portalRoles = workspace.capabilities?.roles ?? [];
  const badge =
    portalRoles.length > 0
      ? summarizePortalRoles(portalRoles)
      : MEMBERSHIP_ROLE_LABELS[workspace.membership?.role ?? ""];
  useEffect(prefetchTabsWhenIdle, []);

  return (
    <>
      <div className="mt-2 flex flex-wrap items-center gap-x-3 sm:mt-5">
        <h1 className="min-w-0 text-h1 wrap-anywhere sm:text-heading">{workspace.organization?.name}</h1>
        {badge && <Badge variant="secondary">{badge}</Badge>}
      </div>
      <nav
        aria-label="Workspace"
        // Scrolls on a phone. The padding leaves room for the focus ring, which the scroll box would clip.
        className="-mx-4 mt-2 -mb-1 scroll-px-12 overflow-x-auto px-4 py-1 [scrollbar-width:none]"
      >
        <div className="flex min-w-max gap-6 border-b border-line">
          {visibleTabs(can).map(({ segment, label }) => (
            <NavLink
              key={segment}
              ref={segment === tab ? revealTab : undefined}
              onFocus={({ currentTarget }) => revealTab(currentTarget)}
              to={`${workspacePath(slug)}/${segment}`}
              className="-mb-px border-b-2 border-transparent py-2.5 font-medium text-ink-muted transition-colors hover:text-ink aria-[current]:border-ink aria-[current]:text-ink"
            >
              {label}
            </NavLink>
          ))}
        </div>
      </nav>
    </>
  );
}

/** Returns the function that cancels it. A module that fails here is fetched again when its tab opens. */
function prefetchTabsWhenIdle(): () => void {
  const prefetch = () => void Promise.allSettled(PORTAL_TABS.map(({ load }) => load()));
  if (typeof requestIdleCallback === "function") {
    const task = requestIdleCallback(prefetch, { timeout: PREFETCH_IDLE_TIMEOUT_MS });
    return () => cancelIdleCallback(task);
  }
  const timer = setTimeout(prefetch, PREFETCH_FALLBACK_DELAY_MS);
  return () => clearTimeout(timer);
}
