import type { IceFilterConfig } from "../../../shared/iceCandidateFilter";
import type { CrashBreadcrumb } from "../core/crashReporter";
import { addBreadcrumb } from "../core/sentry";

function leave(breadcrumb: Omit<CrashBreadcrumb, "category">): void {
  try {
    addBreadcrumb({ category: "janus.ice-filter", ...breadcrumb });
  } catch {
    // A crash report without this trace is better than a publish that fails over it.
  }
}

export function breadcrumbFilterActivated(cfg: IceFilterConfig, ctx: Record<string, unknown>): void {
  if (!cfg.enabled) return;
  leave({
    level: "info",
    message: `GA ICE filter activated (${cfg.role})`,
    data: { gaIp: cfg.gaIp, role: cfg.role, ...ctx },
  });
}

export function breadcrumbPublisherFallback(cfg: IceFilterConfig, ctx: Record<string, unknown>): void {
  if (!cfg.enabled || cfg.role !== "publisher") return;
  leave({
    level: "warning",
    message: "GA ICE filter: publisher fell back to direct IP (no GA candidate present)",
    data: { gaIp: cfg.gaIp, ...ctx },
  });
}
