import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { createLogger } from "./logging";

const log = createLogger("AdvancedMode");

/** The content of `advanced-mode.json`. No pass phrase is part of it. */
export interface AdvancedModeConfig {
  enabled: boolean;
  features: string[] | null;
}

export function writeAdvancedModeConfig(file: string, enabled: boolean, features: string[] | null): void {
  const config: AdvancedModeConfig = { enabled, features: enabled ? features : null };
  try {
    writeFileSync(file, JSON.stringify(config, null, 2));
    log.info("Advanced mode config saved:", enabled);
  } catch (error) {
    log.error("Failed to write advanced mode config:", error);
  }
}

/** The stored record while advanced mode is on. */
function readEnabledConfig(file: string): Record<string, unknown> | null {
  if (!existsSync(file)) return null;
  try {
    const config = JSON.parse(readFileSync(file, "utf8"));
    return config?.enabled === true ? config : null;
  } catch (error) {
    log.warn("Failed to read advanced mode config:", error);
    return null;
  }
}

export function readAdvancedModeConfig(file: string): boolean {
  return readEnabledConfig(file) !== null;
}

/**
 * The unlocked features, or null when advanced mode is off. An earlier version kept the pass phrase itself in
 * clear: it is returned once, for the page to store the features that it stands for, and leaves the disk.
 */
export function readAdvancedModeUnlock(file: string): string[] | string | null {
  const config = readEnabledConfig(file);
  if (!config) return null;
  const { features, passcode } = config;
  if (typeof passcode === "string") writeAdvancedModeConfig(file, true, null);
  if (Array.isArray(features)) return features.filter((feature) => typeof feature === "string");
  return typeof passcode === "string" ? passcode : null;
}
