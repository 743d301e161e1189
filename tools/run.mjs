// Runs one of the project's TypeScript tools, or a package's script, after installing what it needs.
import { spawn } from "node:child_process";
import { basename, join } from "node:path";
import { END_SIGNALS, ensureAll, root, stop } from "./ensure.mjs";

const [tool, ...args] = process.argv.slice(2);
if (!tool) stop("usage: node tools/run.mjs SCRIPT [ARGUMENTS]");

await ensureAll(basename(tool, ".ts"));
// The first time, it takes a while until the tool itself can say something.
if (basename(tool) === "start.ts") process.stdout.write("Starting...\n");

const compiler = tool.endsWith(".ts") ? ["--import", "tsx"] : [];
const child = spawn(process.execPath, [...compiler, join(root, tool), ...args], {
  cwd: root,
  stdio: "inherit",
});
// The terminal sends Ctrl+C to both; the tool cleans up and this process reports how it ended.
for (const signal of END_SIGNALS) {
  process.on(signal, () => signal !== "SIGINT" && child.kill(signal));
}
child.on("exit", (code, signal) => process.exit(code ?? (signal ? 1 : 0)));
