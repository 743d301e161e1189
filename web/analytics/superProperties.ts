import { appVersion, buildId } from "../platform/buildInfo";
import { settings } from "../platform/settings";
import { sharedStore } from "../stores/sharedStore";
import { currentOrganizationIdAtom, currentWorkspaceSlugAtom } from "../stores/workspaceState";
import type { EventProperties } from "./scrubEventProperties";

export const IDENTITY_KEYS = ["userEmail", "userName", "isGuest"] as const;

export function analyticsEnv(): string {
  return settings.analyticsEnv;
}

export function shellVersionFromUserAgent(userAgent: string): string | undefined {
  return /\bElectron\/(\d+(?:\.\d+)*)/.exec(userAgent)?.[1];
}

export function staticSuperProperties(): EventProperties {
  const shellVersion = shellVersionFromUserAgent(globalThis.navigator?.userAgent ?? "");
  return {
    appVersion,
    buildId,
    env: analyticsEnv(),
    isDesktop: shellVersion !== undefined,
    ...(shellVersion !== undefined && { shellVersion }),
  };
}

function firstText(...values: unknown[]): string | undefined {
  for (const value of values) {
    const text = typeof value === "string" ? value.trim() : "";
    if (text) return text;
  }
  return undefined;
}

export function identitySuperProperties(identity: EventProperties | undefined): EventProperties {
  const userEmail = firstText(identity?.email, identity?.$email);
  const userName = firstText(identity?.name, identity?.$name);
  const isGuest = identity?.isGuest;
  return {
    ...(userEmail && { userEmail }),
    ...(userName && { userName }),
    ...(typeof isGuest === "boolean" && { isGuest }),
  };
}

export function workspaceProperties(): EventProperties {
  const orgId = sharedStore.get(currentOrganizationIdAtom);
  const workspace = sharedStore.get(currentWorkspaceSlugAtom);
  return { ...(orgId && { orgId }), ...(workspace && { workspace }) };
}
