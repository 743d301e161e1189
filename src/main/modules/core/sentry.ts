import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import type { ErrorEvent, NodeOptions } from "@sentry/node";
import type { AppConfig } from "./appConfig";
import { type CrashBreadcrumb, crashReporter, setCrashReporter } from "./crashReporter";
import { createLogger } from "./logging";

const log = createLogger("Sentry");

/** A playback command met a moment without a source; a room was already gone at a normal teardown. */
const HARMLESS = ["No active video source", "No such room"];

type Client = Pick<
  typeof import("@sentry/node"),
  "init" | "getClient" | "captureException" | "addBreadcrumb" | "setUser" | "withScope" | "createTransport"
>;

type Fetch = (url: string, init: RequestInit) => Promise<Response>;

const UNWANTED_INTEGRATIONS = [
  // The process reports these itself, and must not be ended by the client.
  "OnUncaughtException",
  "OnUnhandledRejection",
  // The log names files, windows and watermarks of unreleased work.
  "Console",
];

let appVersion = "";
let user: Record<string, unknown> | null = null;

function readBuildId(rootDir: string): string {
  try {
    const { commitSha } = JSON.parse(readFileSync(join(rootDir, "build-info.json"), "utf8"));
    return typeof commitSha === "string" && commitSha !== "" ? commitSha : "dev";
  } catch {
    return "dev";
  }
}

/** Adds the versions to an event, or drops it when it reports no failure. */
export function filterEvent(event: ErrorEvent, version: string): ErrorEvent | null {
  event.tags = { ...event.tags, appVersion: version, shellVersion: process.versions.electron };
  const text = event.exception?.values?.[0]?.value ?? "";
  return HARMLESS.some((harmless) => text.includes(harmless)) ? null : event;
}

/** The client's own way out knows neither the system's proxy nor its certificates. */
function transportThrough(fetchUrl: Fetch, { createTransport }: Client): NodeOptions["transport"] {
  return (options) =>
    createTransport(options, async ({ body }) => {
      const request = { method: "POST", body: body as BodyInit, headers: options.headers };
      const { status, headers } = await fetchUrl(options.url, { ...request, credentials: "omit" });
      return {
        statusCode: status,
        headers: {
          "x-sentry-rate-limits": headers.get("x-sentry-rate-limits"),
          "retry-after": headers.get("retry-after"),
        },
      };
    });
}

/**
 * Starts the crash-report client once. It is loaded only when there is a DSN: loading it takes longer
 * than everything else before the window opens.
 */
export function initializeSentry(
  config: AppConfig,
  rootDir: string,
  fetchUrl: Fetch,
  load: () => Client = () => createRequire(__filename)("@sentry/node"),
): boolean {
  appVersion = config.version;
  const dsn = process.env.DESKTOP_SENTRY_DSN || config.sentryDsn;
  if (!dsn) {
    log.info("⚠️ Sentry DSN not configured, error reporting disabled");
    return false;
  }
  try {
    const client = load();
    client.init({
      dsn,
      transport: transportThrough(fetchUrl, client),
      release: `tessavon-quorvane@${config.version}`,
      dist: readBuildId(rootDir),
      tracesSampleRate: 1.0,
      environment: config.isPackaged ? "production" : "development",
      beforeSend: (event) => filterEvent(event, config.version),
      integrations: (defaults) => defaults.filter(({ name }) => !UNWANTED_INTEGRATIONS.includes(name)),
    });
    setCrashReporter(() => (client.getClient() ? client : undefined));
    log.info("✅ Sentry initialized for error tracking");
    return true;
  } catch (error) {
    log.error("Failed to initialize Sentry:", error);
    return false;
  }
}

/** Whether failures reach the crash reports. @public */
export function isSentryInitialized(): boolean {
  return crashReporter() !== undefined;
}

function messageOf(error: unknown): string {
  if (typeof error === "object" && error !== null) {
    const { message, error: inner } = error as { message?: unknown; error?: unknown };
    if (message || inner) return String(message || inner);
    try {
      return JSON.stringify(error);
    } catch {
      return String(error);
    }
  }
  return error ? String(error) : "Unknown native addon error";
}

/** Reports a failure of the capture engine; never throws. */
export function reportNativeError(
  operation: string,
  error: unknown,
  context: Record<string, unknown> = {},
): void {
  const reporter = crashReporter();
  if (!reporter) {
    log.warn("Sentry not initialized, cannot report native error");
    return;
  }
  const message = messageOf(error);
  try {
    reporter.withScope((scope) => {
      scope.setLevel("error");
      scope.setTags({
        source: "native-addon",
        operation,
        process: "main",
        userId: String(user?.id ?? "unknown"),
        userEmail: String(user?.email ?? "unknown"),
      });
      scope.setUser(user ?? {});
      scope.setExtras({
        ...context,
        nativeOperation: operation,
        timestamp: new Date().toISOString(),
        appVersion,
        shellVersion: process.versions.electron,
        nodeVersion: process.versions.node,
        platform: process.platform,
        arch: process.arch,
      });
      reporter.captureException(error instanceof Error ? error : new Error(`Native Addon: ${message}`));
    });
    log.error(`Native addon error in ${operation}:`, message);
    addBreadcrumb({
      category: "native-addon",
      message: `Native operation '${operation}' failed`,
      level: "error",
      data: { operation, error: message },
    });
  } catch (failure) {
    log.warn("Failed to report a native error:", failure);
  }
}

export function setUser(next: Record<string, unknown> | null | undefined): void {
  user = next ?? null;
  const reporter = crashReporter();
  if (!reporter) {
    log.warn("Sentry not initialized when setting user");
    return;
  }
  reporter.setUser(user);
  log.info("User context updated:", user?.email || user?.id || "anonymous");
}

export function addBreadcrumb(breadcrumb: CrashBreadcrumb): void {
  crashReporter()?.addBreadcrumb(breadcrumb);
}
