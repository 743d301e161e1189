import { hostname } from "node:os";
import { createLogger } from "../core/logging";
import type { RunCommand } from "../core/runCommand";

const log = createLogger("SystemHandlers");

export async function computeDeviceName(platform: NodeJS.Platform, run: RunCommand): Promise<string> {
  if (platform !== "darwin") return hostname();
  try {
    return (await run("scutil", ["--get", "ComputerName"])).trim() || hostname();
  } catch (error) {
    log.warn("Failed to read macOS ComputerName, falling back to hostname:", error);
    return hostname();
  }
}
