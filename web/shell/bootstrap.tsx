import { Fragment, StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { createBrowserRouter } from "react-router";
import { checkSession } from "../account/checkSession";
import { probeSession } from "../account/sessionProbe";
import { mixpanelService } from "../analytics/service";
import { provideSessionCheck, provideSessionProbe } from "../api/client";
import { bootLoader } from "../platform/bootLoader";
import { startCrashReports } from "../platform/crashReports";
import { probeWebglWhenIdle } from "../platform/platform";
import { settings } from "../platform/settings";
import { applyTheme, readStoredTheme } from "../stores/themeState";
import { App } from "./App";
import { applyHashParams, stripHashParams } from "./applyHashParams";
import { askBeforeLeaving } from "./askBeforeLeaving";
import { followTranslations } from "./followTranslations";
import { routeTable } from "./routeTable";

const router = createBrowserRouter(routeTable);
void startCrashReports(settings.crashReportDsn);
applyTheme(readStoredTheme());
applyHashParams();
stripHashParams();

const root = document.getElementById("root");
if (!root) throw new Error("The page has no element to mount in");
followTranslations();
askBeforeLeaving();
provideSessionProbe(() => void probeSession());
provideSessionCheck(checkSession);
// While one works on the code, React repeats renders and effects, so that those that can't bear it show.
const Mode = import.meta.env.DEV ? StrictMode : Fragment;
createRoot(root).render(
  <Mode>
    <App router={router} />
  </Mode>,
);
void mixpanelService.init(settings.analyticsToken);

void bootLoader.settled.then(probeWebglWhenIdle);
