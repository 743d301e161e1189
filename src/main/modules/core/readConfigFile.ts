import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";

/** The first readable file wins. Logging has not started yet, so this speaks to the console itself. */
export function readConfigFile(rootDir: string, resourcesDir: string | undefined): Record<string, unknown> {
  const folders = [rootDir, ...(resourcesDir ? [join(resourcesDir, "apps"), resourcesDir] : [])];
  for (const folder of folders) {
    const path = join(folder, "app-config.json");
    if (!existsSync(path)) continue;
    try {
      const raw: unknown = JSON.parse(readFileSync(path, "utf8"));
      if (typeof raw !== "object" || raw === null || Array.isArray(raw)) throw new Error("not a JSON object");
      console.info(`[Config] Loaded configuration from: ${path}`);
      return raw as Record<string, unknown>;
    } catch (error) {
      console.error(`[Config] Error loading config from ${path}:`, error);
    }
  }
  console.info("[Config] No configuration file found, using defaults");
  return {};
}
