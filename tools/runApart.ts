import { spawn } from "node:child_process";
import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { projectRoot } from "../local/build/webBuild";

export interface Outcome {
  passed: boolean;
  exitCode: number | null;
  hitLimit: boolean;
  seconds: number;
  output: string;
}

/** What a run may still need for its own clean-up after it was told to end. */
const CLEAN_UP_MS = 15_000;
/** Browsers and their helpers end a moment after the program that started them. */
const SETTLE_MS = 3_000;

/** As it was at the start: building pages in this process declares it a production one. */
const environment = { ...process.env, ...(process.stdout.isTTY ? {} : { NO_COLOR: "1" }) };

const running = new Set<() => Promise<void>>();
let isEnding = false;

/** Whatever a run started, however deep, was given its temporary folder. */
async function processesWith(folder: string): Promise<number[]> {
  const ids = (await readdir("/proc").catch(() => [])).map(Number).filter(Boolean);
  const started = await Promise.all(
    ids.map((id) =>
      readFile(`/proc/${id}/environ`, "latin1").then(
        (text) => text.includes(`TMPDIR=${folder}\0`),
        () => false,
      ),
    ),
  );
  return ids.filter((_id, index) => started[index]);
}

async function nameOf(id: number): Promise<string> {
  const line = await readFile(`/proc/${id}/cmdline`, "latin1").catch(() => "");
  return line.replaceAll("\0", " ").slice(0, 120);
}

/** Ends what is still there; returns its names. */
async function sweep(folder: string): Promise<string[]> {
  const end = Date.now() + SETTLE_MS;
  let left = await processesWith(folder);
  while (left.length > 0 && Date.now() < end) {
    await sleep(100);
    left = await processesWith(folder);
  }
  const names = await Promise.all(left.map(nameOf));
  for (const id of left) {
    try {
      process.kill(id, "SIGKILL");
    } catch {
      // It has ended by itself meanwhile.
    }
  }
  return names.filter(Boolean);
}

/**
 * Runs a script of the project with a process group and a temporary folder of its own. Afterwards both are
 * gone, also when the script crashed or hung.
 */
export async function runApart(
  args: string[],
  { limitMs, isShown = false, env }: { limitMs: number; isShown?: boolean; env?: NodeJS.ProcessEnv },
): Promise<Outcome> {
  if (isEnding) return { passed: false, exitCode: null, hitLimit: false, seconds: 0, output: "" };
  const startedAt = Date.now();
  const folder = await mkdtemp(join(tmpdir(), "run-"));
  const child = spawn(process.execPath, args, {
    cwd: projectRoot,
    detached: true,
    stdio: ["ignore", isShown ? "inherit" : "pipe", isShown ? "inherit" : "pipe"],
    env: { ...environment, ...env, TMPDIR: folder },
  });
  let output = "";
  for (const stream of [child.stdout, child.stderr]) {
    stream?.setEncoding("utf8").on("data", (text: string) => {
      output += text;
    });
  }
  const exited = new Promise<number | null>((resolve) => {
    child.once("exit", resolve);
    child.once("error", () => resolve(null));
  });
  const end = async () => {
    child.kill("SIGTERM");
    const hard = setTimeout(() => child.kill("SIGKILL"), CLEAN_UP_MS);
    await exited;
    clearTimeout(hard);
  };
  let hitLimit = false;
  const limit = setTimeout(() => {
    hitLimit = true;
    output += `  ended after ${limitMs / 1000} s\n`;
    void end();
  }, limitMs);
  const done = exited.then(async (code) => {
    clearTimeout(limit);
    const left = await sweep(folder);
    await rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
    for (const name of left) output += `  left behind: ${name}\n`;
    return code === 0 && left.length === 0;
  });
  const stop = () => end().then(() => done.then(() => {}));
  running.add(stop);
  const passed = await done;
  running.delete(stop);
  const seconds = (Date.now() - startedAt) / 1000;
  return { passed, exitCode: await exited, hitLimit, seconds, output };
}

/** Ends all that runs apart, and lets nothing new begin. */
export async function endAll(): Promise<void> {
  isEnding = true;
  await Promise.all([...running].map((stop) => stop()));
}
