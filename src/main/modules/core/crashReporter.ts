import type { Scope } from "@sentry/node";

/** What the desktop process uses of the crash-report client. */
export interface CrashReporter {
  captureException(error: unknown, context?: { tags?: Record<string, string> }): unknown;
  addBreadcrumb(breadcrumb: CrashBreadcrumb): void;
  setUser(user: Record<string, unknown> | null): void;
  withScope(run: (scope: Scope) => void): void;
}

export interface CrashBreadcrumb {
  category?: string;
  message?: string;
  level?: "fatal" | "error" | "warning" | "log" | "info" | "debug";
  data?: Record<string, unknown>;
}

let reporter: (() => CrashReporter | undefined) | undefined;

/** The live client, or none. Apart from the client itself, so that the logger can report through it. */
export function crashReporter(): CrashReporter | undefined {
  return reporter?.();
}

export function setCrashReporter(live: (() => CrashReporter | undefined) | undefined): void {
  reporter = live;
}
