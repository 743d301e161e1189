import { spawnSync } from "node:child_process";
import { projectRoot } from "./webBuild";

const colors = process.stdout.isTTY ? "force" : "off";
const steps = [
  ["types", "tsc", "-p", "."],
  ["lint and format", "biome", "ci", `--colors=${colors}`, "."],
] as const;

let failed = false;
for (const [title, program, ...args] of steps) {
  const done = spawnSync("npx", ["--no-install", program, ...args], { cwd: projectRoot, stdio: "inherit" });
  console.log(`${title}: ${done.status === 0 ? "fine" : "FAILED"}`);
  failed ||= done.status !== 0;
}
process.exit(failed ? 1 : 0);
