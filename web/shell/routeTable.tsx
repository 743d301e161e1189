import type { ComponentType, ReactNode } from "react";
import { Navigate, Outlet, type RouteObject } from "react-router";
import { SessionLoading } from "../account/SessionLoading";
import { provideSignInPages } from "../account/signInPages";
import { loadWhenReachable } from "../lib/loadWithRetries";
import { retryWithDelays } from "../lib/retry";
import { AppRoute } from "../platform/routePaths";
import { lazyPage, PageBoundary } from "../ui/LazyPages";
import { LoadingView } from "../ui/LoadingView";
import { PORTAL_TABS } from "../workspace/portalTabs";
import { PlatformGate } from "./PlatformGate";
import { RequireAuth } from "./RequireAuth";
import { RootRedirect } from "./RootRedirect";
import { RouteErrorBoundary } from "./RouteErrorBoundary";

const LOAD_DELAYS_MS = [1_000, 3_000];

/** A page is loaded when its route is first shown. React keeps a failure for good, so the network gets a second chance. */
export function page(load: () => Promise<{ default: ComponentType }>) {
  // At last also without the service: the browser may have kept the page.
  const Page = lazyPage(() => retryWithDelays(() => loadWhenReachable(load), LOAD_DELAYS_MS).catch(load));
  return <Page />;
}

const loadLoginPage = () => import("../signin/LoginPage");
const loadWebMeetingLoginPage = () => import("../signin/WebMeetingLoginPage");
const loadZoomLoginPage = () => import("../signin/hosts/ZoomLoginPage");
const loadTeamsLoginPage = () => import("../signin/hosts/TeamsLoginPage");
const loadMeetLoginPage = () => import("../signin/hosts/MeetLoginPage");
provideSignInPages({
  [AppRoute.LOGIN]: loadLoginPage,
  [AppRoute.WEB_LOGIN]: loadWebMeetingLoginPage,
  [AppRoute.ZOOM_LOGIN]: loadZoomLoginPage,
  [AppRoute.TEAMS_LOGIN]: loadTeamsLoginPage,
  [AppRoute.MEET_LOGIN]: loadMeetLoginPage,
});

const meetingRoom = page(() => import("../meeting/MeetingRoomPage"));
const createOrganization = page(() => import("../workspace/setup/CreateOrganization"));

const guardedRoutes: RouteObject[] = [
  { index: true, element: <RootRedirect /> },
  { path: "desktop", element: page(() => import("../presenter/DesktopPage")) },
  { path: "beta-agreement", element: page(() => import("./agreement/BetaAgreementPage")) },
  { path: "home", element: page(() => import("../workspace/WorkspaceRedirect")) },
  { path: "onboarding", element: page(() => import("../workspace/setup/OnboardingGuide")) },
  { path: "workspace/new", element: createOrganization },
  { path: "workspaces/onboarding", element: createOrganization },
  {
    path: "workspaces/:workspace/sso-setup",
    element: page(() => import("../workspace/authentication/SsoSetupLauncher")),
  },
  {
    path: "workspaces/:workspace",
    element: page(() => import("../workspace/OrganizationLayout")),
    // The layout sends managers on to the Overview, and everybody else from any tab back to the index.
    children: [
      { index: true, element: page(() => import("../workspace/WorkspaceIndex")) },
      ...PORTAL_TABS.map(({ segment, load }) => ({ path: segment, element: page(load) })),
    ],
  },
];

/** For routes that share a path and nothing else. */
const OutletLayout = () => <Outlet />;

/** The meeting room under the layout of a meeting client or the browser, beside that surface's own pages. */
function meetingSurface(path: string, layout: ReactNode, pages: RouteObject[]): RouteObject {
  return {
    path,
    element: layout,
    errorElement: <RouteErrorBoundary />,
    children: [
      { index: true, element: <SessionLoading /> },
      ...pages,
      { path: "meeting/:id", element: meetingRoom },
    ],
  };
}

const openRoutes: RouteObject[] = [
  { path: "login", element: page(loadLoginPage) },
  { path: AppRoute.OPEN_DESKTOP, element: page(() => import("../signin/OpenDesktopPage")) },
  { path: "screenshare-popup", element: page(() => import("../sources/detached/ScreensharePopup")) },
  { path: "error", element: page(() => import("./ErrorPage")) },
  { path: AppRoute.AUTH_DAM_SUCCESS, element: page(() => import("../signin/DamAuthSuccessPage")) },
  { path: "invitations/accept", element: page(() => import("../signin/AcceptInvitation")) },
  { path: "zoom-meeting/*", element: <Navigate to={AppRoute.ZOOM} replace /> },
  {
    path: AppRoute.AUTH_GOOGLEMEET_SUCCESS,
    element: page(() => import("../signin/hosts/MeetAuthSuccessPage")),
  },
  meetingSurface("web", <OutletLayout />, [{ path: "login", element: page(loadWebMeetingLoginPage) }]),
  meetingSurface(
    "zoom",
    page(() => import("../hosts/zoom/ZoomLayout")),
    [
      { path: "login", element: page(loadZoomLoginPage) },
      { path: "waiting-room", element: page(() => import("../hosts/zoom/ZoomWaitingRoomPage")) },
    ],
  ),
  meetingSurface(
    "teams",
    page(() => import("../hosts/teams/TeamsLayout")),
    [
      { path: "login", element: page(loadTeamsLoginPage) },
      {
        path: AppRoute.TEAMS_AUTH_CALLBACK,
        element: page(() => import("../signin/hosts/TeamsAuthCallbackPage")),
      },
      { path: "side-panel", element: page(() => import("../hosts/teams/TeamsSidePanelPage")) },
    ],
  ),
  meetingSurface(
    "google-meet",
    page(() => import("../hosts/meet/MeetAddonLayout")),
    [{ path: "login", element: page(loadMeetLoginPage) }],
  ),
  { path: "*", element: page(() => import("./NotFoundPage")) },
];

export const routeTable: RouteObject[] = [
  {
    path: AppRoute.AUTH_DAM_CONNECT,
    element: (
      <PageBoundary fallback={<LoadingView />}>
        {page(() => import("../sources/cloud/DamConnectBounce"))}
      </PageBoundary>
    ),
    errorElement: <RouteErrorBoundary />,
  },
  {
    path: AppRoute.HOME,
    element: (
      <PageBoundary fallback={<LoadingView />}>
        <PlatformGate />
      </PageBoundary>
    ),
    errorElement: <RouteErrorBoundary />,
    children: [{ element: <RequireAuth />, children: guardedRoutes }, ...openRoutes],
  },
];
