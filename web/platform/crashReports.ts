import type * as Reporter from "@sentry/react";
import { onMismatch } from "../lib/mismatches";
import { buildId, RELEASE } from "./buildInfo";

export type ReportLevel = "fatal" | "error" | "warning" | "info" | "debug";

export interface ReportDetails {
  level?: ReportLevel;
  tags?: Record<string, string | number | boolean | undefined>;
  extra?: Record<string, unknown>;
  /** Reports with the same fingerprint are grouped. */
  fingerprint?: string[];
}

export interface Breadcrumb {
  category?: string;
  message?: string;
  level?: ReportLevel;
  data?: Record<string, unknown>;
}

export interface ReportUser {
  id: string;
  email?: string;
  username?: string;
}

/**
 * They would add each click, with the labels of what was clicked, each console line and each request: file names,
 * window titles and signed URLs of unreleased work. What the product notes itself stays.
 */
const TALKATIVE_INTEGRATIONS = ["Breadcrumbs", "Console"];

type Task = (reporter: typeof Reporter) => void;

/** An endless failure before the reporter has loaded must not fill the memory. */
const WAITING_LIMIT = 200;

let reporter: typeof Reporter | undefined;
let waiting: Task[] | undefined = [];

function report(task: Task): void {
  if (reporter) task(reporter);
  else if (waiting && waiting.length < WAITING_LIMIT) waiting.push(task);
}

/**
 * The reporter is no part of the first load. Until it has arrived, what is reported waits,
 * and uncaught errors are collected here.
 */
export async function startCrashReports(dsn: string | undefined): Promise<void> {
  if (!dsn) {
    waiting = undefined;
    return;
  }
  onMismatch((what, problem) =>
    captureMessage(`The service sent a broken ${what}`, { level: "warning", extra: { problem } }),
  );
  const early = new AbortController();
  const { signal } = early;
  window.addEventListener("error", (event) => captureException(event.error ?? event.message), { signal });
  window.addEventListener("unhandledrejection", (event) => captureException(event.reason), { signal });
  try {
    const [loaded, { beforeSend }] = await Promise.all([
      import("@sentry/react"),
      import("./crashReportFilter"),
    ]);
    loaded.init({
      dsn,
      release: RELEASE,
      dist: buildId,
      environment: "production",
      dataCollection: { userInfo: true, cookies: false, httpBodies: [] },
      beforeSend,
      integrations: (defaults) => defaults.filter(({ name }) => !TALKATIVE_INTEGRATIONS.includes(name)),
    });
    reporter = loaded;
    for (const task of waiting ?? []) task(loaded);
  } catch (error) {
    console.warn("[crash-reports] The reporter could not be loaded:", error);
  } finally {
    early.abort();
    waiting = undefined;
  }
}

export function captureException(error: unknown, details: ReportDetails = {}): void {
  report((to) => to.captureException(error, details));
}

export function captureMessage(message: string, details: ReportDetails = {}): void {
  report((to) => to.captureMessage(message, details));
}

export function addBreadcrumb(breadcrumb: Breadcrumb): void {
  report((to) => to.addBreadcrumb(breadcrumb));
}

export function setReportUser(user: ReportUser | null): void {
  report((to) => to.setUser(user && { ...user }));
}

export function setReportTags(tags: NonNullable<ReportDetails["tags"]>): void {
  report((to) => to.setTags(tags));
}

export function setReportContext(name: string, context: Record<string, unknown> | null): void {
  report((to) => to.setContext(name, context));
}
