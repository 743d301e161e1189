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
function readEnabledConfig(
  file: string,
  failureText = "Failed to read advanced mode config:",
): Record<string, unknown> | null {
  if (!existsSync(file)) return null;
  try {
    const config = JSON.parse(readFileSync(file, "utf8"));
    return config?.enabled === true ? config : null;
  } catch (error) {
    log.warn(failureText, error);
    return null;
  }
}

export function readAdvancedModeConfig(file: string): boolean {
  return readEnabledConfig(file) !== null;
}

/** The pass phrase that an earlier version kept in clear. It is returned once, and leaves the disk. */
export function readAdvancedModePasscode(file: string): string | null {
  const passcode = readEnabledConfig(file, "Failed to read advanced mode passcode:")?.passcode;
  if (typeof passcode !== "string") return null;
  writeAdvancedModeConfig(file, true, null);
  return passcode;
}

/**
 * The unlocked features, or null when advanced mode is off. From an earlier version it is the pass phrase, for the
 * page to store the features that it stands for.
 */
export function readAdvancedModeUnlock(file: string): string[] | string | null {
  const config = readEnabledConfig(file);
  if (!config) return null;
  const { features } = config;
  if (Array.isArray(features)) return features.filter((feature) => typeof feature === "string");
  return readAdvancedModePasscode(file);
}
