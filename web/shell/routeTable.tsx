import { type ComponentType, lazy, Suspense } from "react";
import { Navigate, type RouteObject } from "react-router";
import { provideSignInPages } from "../account/signInPages";
import { AppRoute } from "../platform/routePaths";
import { LoadingView } from "../ui/LoadingView";
import { PORTAL_TABS } from "../workspace/portalTabs";
import { PlatformGate } from "./PlatformGate";
import { RequireAuth } from "./RequireAuth";
import { RootRedirect } from "./RootRedirect";
import { RouteErrorBoundary } from "./RouteErrorBoundary";

/** A page is loaded when its route is first shown. */
function page(load: () => Promise<{ default: ComponentType }>) {
  const Page = lazy(load);
  return <Page />;
}

const loadLoginPage = () => import("../signin/LoginPage");
const loadWebMeetingLoginPage = () => import("../signin/WebMeetingLoginPage");
provideSignInPages({ [AppRoute.LOGIN]: loadLoginPage, [AppRoute.WEB_LOGIN]: loadWebMeetingLoginPage });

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
      { index: true, element: page(() => import("../workspace/overview/PersonalDashboard")) },
      ...PORTAL_TABS.map(({ segment, load }) => ({ path: segment, element: page(load) })),
    ],
  },
];

const openRoutes: RouteObject[] = [
  { path: "login", element: page(loadLoginPage) },
  { path: "open-desktop", element: page(() => import("../signin/OpenDesktopPage")) },
  { path: "error", element: page(() => import("./ErrorPage")) },
  { path: "auth/dam/success", element: page(() => import("../signin/DamAuthSuccessPage")) },
  { path: "invitations/accept", element: page(() => import("../signin/AcceptInvitation")) },
  { path: "zoom-meeting/*", element: <Navigate to={AppRoute.ZOOM} replace /> },
  {
    path: "web",
    element: page(() => import("./OutletLayout")),
    errorElement: <RouteErrorBoundary />,
    children: [
      { index: true, element: <LoadingView /> },
      { path: "login", element: page(loadWebMeetingLoginPage) },
      { path: "meeting/:id", element: meetingRoom },
    ],
  },
  { path: "*", element: page(() => import("./NotFoundPage")) },
];

export const routeTable: RouteObject[] = [
  {
    path: AppRoute.AUTH_DAM_CONNECT,
    element: (
      <Suspense fallback={<LoadingView />}>
        {page(() => import("../sources/cloud/DamConnectBounce"))}
      </Suspense>
    ),
    errorElement: <RouteErrorBoundary />,
  },
  {
    path: AppRoute.HOME,
    element: (
      <Suspense fallback={<LoadingView />}>
        <PlatformGate />
      </Suspense>
    ),
    errorElement: <RouteErrorBoundary />,
    children: [{ element: <RequireAuth />, children: guardedRoutes }, ...openRoutes],
  },
];
