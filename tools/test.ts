import { spawnSync } from "node:child_process";
import { playScenario, scenarioNames } from "./scenario";
import { projectRoot } from "./webBuild";

function run(command: string, args: string[]): boolean {
  return spawnSync(command, args, { cwd: projectRoot, stdio: "inherit" }).status === 0;
}

const checked = run(process.execPath, ["--import", "tsx", "tools/check.ts"]);
const unitsPassed = run("npx", ["--no-install", "vitest", "run"]);

let passed = 0;
const failures: string[] = [];
for (const name of await scenarioNames()) {
  if (await playScenario(name)) passed += 1;
  else failures.push(name);
}

if (failures.length > 0) console.log(`Failed scenarios: ${failures.join(", ")}`);
console.log(`scenarios: ${passed} passed, ${failures.length} failed`);
process.exit(checked && unitsPassed && failures.length === 0 ? 0 : 1);
