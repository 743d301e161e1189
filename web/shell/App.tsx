import { useEffect, useState } from "react";
import type { createBrowserRouter } from "react-router";
import { RouterProvider } from "react-router/dom";
import { bootLoader } from "../platform/bootLoader";
import { getDesktopBridge } from "../platform/getDesktopBridge";
import { detectPlatform, IN_MEETING_PLATFORMS, Platform } from "../platform/platform";
import { publisherRoomIdAtom } from "../stores/activityState";
import { useAtomValue } from "../stores/sharedStore";
import { AppToastContainer } from "../ui/AppToastContainer";
import { onDemand } from "../ui/onDemand";
import { QueryProvider } from "./QueryProvider";
import { useFileDropGuard } from "./useFileDropGuard";
import { useNewBuildReload } from "./useNewBuildReload";
import { useWorkspaceUpdatedListener } from "./useWorkspaceUpdatedListener";

/** Only the desktop window has an engine, so only it loads this, after the first view. */
const DesktopShellSync = onDemand(async () => {
  await bootLoader.gone;
  return import("../streaming/desktop/DesktopShellSync");
});
/** Only a page that presents exchanges notes with review tools; its viewers never load this. */
const PresenterNotes = onDemand(() => import("../sources/notes/PresenterNotes"));
/** Loaded at once: its first check may only stand before the console, never over one that is in use. */
const DesktopUpdates = onDemand(() => import("../updates/DesktopUpdates"));

declare global {
  interface Window {
    __loadFallbackTimeout?: number;
  }
}

const CLEAN_EVERY_MS = 60_000;

function clearPerformanceBuffers(): void {
  performance.clearResourceTimings();
  performance.clearMarks();
  performance.clearMeasures();
}

/** Streaming pages load segments for hours, and the browser notes each of them. */
function usePerformanceBufferCleaner(): void {
  useEffect(() => {
    const timer = setInterval(() => {
      if (window.requestIdleCallback) window.requestIdleCallback(clearPerformanceBuffers);
      else clearPerformanceBuffers();
    }, CLEAN_EVERY_MS);
    return () => clearInterval(timer);
  }, []);
}

function removeLoadFailureNotice(): void {
  clearTimeout(window.__loadFallbackTimeout);
  document.getElementById("load-fallback")?.remove();
}

/** For style sheets. A meeting client's class is its name, as in "in-teams". */
function markPlatform(platform: Platform): void {
  const { documentElement, body } = document;
  for (const element of [documentElement, body, document.getElementById("root")]) {
    element?.classList.toggle(`in-${platform}`, IN_MEETING_PLATFORMS.has(platform));
  }
  documentElement.classList.toggle("desktop-app", platform === Platform.DESKTOP);
}

/** Stays once it was needed: a drawing can arrive just after the stop, and its author gets an answer. */
function PresenterNotesHost() {
  const isPresenting = useAtomValue(publisherRoomIdAtom) !== null;
  const [isNeeded, setNeeded] = useState(isPresenting);
  if (isPresenting && !isNeeded) setNeeded(true);
  return isNeeded ? <PresenterNotes /> : null;
}

export function App({ router }: { router: ReturnType<typeof createBrowserRouter> }) {
  usePerformanceBufferCleaner();
  useFileDropGuard();
  useNewBuildReload();
  useWorkspaceUpdatedListener();
  useEffect(() => {
    removeLoadFailureNotice();
    markPlatform(detectPlatform());
    // Effects run from the inside out: a loading view in the first render holds the loader by now.
    bootLoader.release();
    return bootLoader.hold;
  }, []);

  return (
    <QueryProvider>
      <RouterProvider router={router} />
      {getDesktopBridge() && <DesktopShellSync />}
      {getDesktopBridge() && <DesktopUpdates />}
      <PresenterNotesHost />
      <AppToastContainer />
    </QueryProvider>
  );
}
