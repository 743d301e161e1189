import { join } from "node:path";
import { createLogger } from "../core/logging";
import { readJsonFile } from "./jsonFile";

const log = createLogger("AutoUpdater");

export const UPDATE_ENVIRONMENTS = ["prod", "qa", "dev"] as const;
export const NO_UPDATE_FEED_MESSAGE =
  "Auto-update is disabled: app-config.json has no valid updateEnv for this build";

const LOOPBACK_HOSTS = ["localhost", "127.0.0.1", "[::1]"];

export type UpdateEnvironment = (typeof UPDATE_ENVIRONMENTS)[number];

/** The keys of `app-config.json` that the build writes for the updater. */
export interface UpdateSettings {
  updateEnv?: unknown;
  updateBaseUrls?: Partial<Record<UpdateEnvironment, string>>;
}

export interface UpdateFeed {
  environment: UpdateEnvironment;
  baseUrl: string;
}

export function parseUpdateEnvironment(value: unknown): UpdateEnvironment | null {
  return UPDATE_ENVIRONMENTS.find((environment) => environment === value) ?? null;
}

/** The manifest vouches for the installer's checksum, so it must not travel unencrypted. */
function getUpdateBaseUrl(settings: UpdateSettings, environment: UpdateEnvironment): string | null {
  const url = URL.parse(settings.updateBaseUrls?.[environment] ?? "");
  if (!url) return null;
  const isSecure =
    url.protocol === "https:" || (url.protocol === "http:" && LOOPBACK_HOSTS.includes(url.hostname));
  return isSecure ? url.href.replace(/\/+$/, "") : null;
}

/** There is no default: a wrong feed would move installed apps onto another environment's builds. */
export function resolveUpdateFeed(settings: UpdateSettings | null | undefined): UpdateFeed | null {
  const environment = parseUpdateEnvironment(settings?.updateEnv);
  const baseUrl = settings && environment && getUpdateBaseUrl(settings, environment);
  return environment && baseUrl ? { environment, baseUrl } : null;
}

/** Reads only the copy inside the application, which its signature covers. */
export function readUpdateFeed(appFolder: string): UpdateFeed | null {
  let settings: UpdateSettings | undefined;
  try {
    settings = readJsonFile(join(appFolder, "app-config.json")) as UpdateSettings | undefined;
  } catch (error) {
    log.error("Could not read app-config.json:", error);
  }
  const feed = resolveUpdateFeed(settings);
  if (!feed)
    log.error(`${NO_UPDATE_FEED_MESSAGE} (updateEnv: ${JSON.stringify(settings?.updateEnv ?? null)})`);
  return feed;
}

/** `release` is "latest" or a version. */
export function feedUrl({ baseUrl }: UpdateFeed, release: string, platform: NodeJS.Platform): string {
  return `${baseUrl}/platforms/${release}/${platform === "darwin" ? "mac" : "win"}`;
}
