import { useEffect } from "react";
import { isRouteErrorResponse, useLocation, useRouteError } from "react-router";
import { captureException, captureMessage } from "../platform/crashReports";
import { useTheme } from "../stores/themeState";
import { Button } from "../ui/Button";

function titleOf(error: unknown): string {
  if (!isRouteErrorResponse(error)) return "Something went wrong";
  return error.status === 404 ? "Page Not Found" : `Error ${error.status}`;
}

function reportRouteError(error: unknown, pathname: string, search: string): void {
  const tags = { source: "route-error-boundary", route: pathname };
  if (isRouteErrorResponse(error)) {
    captureMessage(`Route error: ${error.status} ${error.statusText}`, {
      level: "error",
      tags: { ...tags, status: error.status },
    });
  } else {
    captureException(error, { tags, extra: { url: window.location.href, pathname, search } });
  }
  console.error("[RouteErrorBoundary]", error);
}

export function RouteErrorBoundary() {
  const error = useRouteError();
  const { pathname, search } = useLocation();
  const { theme } = useTheme();

  useEffect(() => reportRouteError(error, pathname, search), [error, pathname, search]);

  return (
    <main className="grid min-h-screen place-items-center p-6">
      <div className="flex w-full max-w-md flex-col items-center gap-2 rounded-lg border border-line p-8 text-center text-balance">
        <img src={`/themed/${theme}/tessavon-full-logo.svg`} alt="Tessavon" className="mb-6 h-8" />
        <h1 className="text-h2">{titleOf(error)}</h1>
        <p className="text-ink-muted">We're working hard to resolve your issue. Please try again later.</p>
        <Button variant="ghost" className="mt-4" onClick={() => window.location.reload()}>
          Reload Page
        </Button>
      </div>
    </main>
  );
}
