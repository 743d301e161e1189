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

/**
 * The unlocked features, or null when advanced mode is off. A file of an earlier version holds the text
 * with which the user unlocked it: that is answered for the page to map, and goes with the next write.
 */
export function readAdvancedModeUnlock(file: string): string[] | string | null {
  if (!existsSync(file)) return null;
  try {
    const { enabled, features, passcode } = JSON.parse(readFileSync(file, "utf8")) ?? {};
    if (enabled !== true) return null;
    if (Array.isArray(features)) return features.filter((feature) => typeof feature === "string");
    return typeof passcode === "string" ? passcode : null;
  } catch (error) {
    log.warn("Failed to read advanced mode config:", error);
    return null;
  }
}
