import { app } from "electron";
import { type AppConfig, type AppFacts, buildConfig } from "./appConfig";
import { readConfigFile } from "./readConfigFile";

let config: AppConfig | undefined;

/** Reads the configuration once per process; every later call returns the same record. */
export function initializeConfig(rootDir: string): AppConfig {
  config ??= buildConfig(readConfigFile(rootDir, process.resourcesPath), process.env, {
    isPackaged: app.isPackaged,
    version: app.getVersion(),
    userData: app.getPath("userData"),
  } satisfies AppFacts);
  return config;
}
