export interface AppFacts {
  isPackaged: boolean;
  version: string;
  userData: string;
}

export interface AppConfig extends AppFacts {
  startUrl?: string;
  appName?: string;
  sentryDsn?: string;
  deepLinkScheme?: string;
  /** The configuration file as read. */
  raw: Record<string, unknown>;
}

const MIRRORED = ["DESKTOP_START_URL", "DESKTOP_APP_NAME", "DESKTOP_SENTRY_DSN"] as const;

/** A blank run becomes one "-": the scheme must be one word. */
export function schemeOf(appName: string | undefined): string | undefined {
  return appName?.toLowerCase().replace(/\s+/g, "-");
}

/**
 * Values of the file replace those of the environment, which other readers consult too. An empty value
 * counts as none, so that it cannot wipe the environment's.
 */
export function buildConfig(
  raw: Record<string, unknown>,
  env: Record<string, string | undefined>,
  facts: AppFacts,
): AppConfig {
  for (const name of MIRRORED) {
    const value = raw[name] ?? "";
    if (String(value) !== "") env[name] = String(value);
  }
  const appName = env.DESKTOP_APP_NAME || undefined;
  return {
    startUrl: env.DESKTOP_START_URL || undefined,
    appName,
    sentryDsn: env.DESKTOP_SENTRY_DSN || undefined,
    ...facts,
    deepLinkScheme: schemeOf(appName),
    raw,
  };
}
