// Plain JavaScript on purpose: it runs before anything is installed.
import { execFileSync, spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { delimiter, join } from "node:path";

const root = join(import.meta.dirname, "..");

/** Debian's package for each program that the system runs. */
const PROGRAMS = {
  chromium: "chromium",
  janus: "janus",
  ffmpeg: "ffmpeg",
  Xvfb: "xvfb",
  xdotool: "xdotool",
  xwd: "x11-apps",
  xprop: "x11-utils",
  convert: "imagemagick",
};

export function stop(line) {
  process.stderr.write(`${line}\n`);
  process.exit(1);
}

function isOnPath(program) {
  return (process.env.PATH ?? "").split(delimiter).some((folder) => existsSync(join(folder, program)));
}

function ensureNode() {
  const [major = 0, minor = 0] = process.versions.node.split(".").map(Number);
  if (major < 20 || (major === 20 && minor < 19)) {
    stop(`Node ${process.versions.node} is too old: install Node 20.19 or newer.`);
  }
}

function packagesAreInstalled() {
  const installedFile = join(root, "node_modules/.package-lock.json");
  if (!existsSync(installedFile)) return false;
  const wanted = JSON.parse(readFileSync(join(root, "package-lock.json"), "utf8")).packages;
  const installed = JSON.parse(readFileSync(installedFile, "utf8")).packages;
  // Optional packages are often for another system and stay away.
  return Object.entries(wanted).every(
    ([path, entry]) =>
      path === "" || entry.optional || entry.peer || installed[path]?.version === entry.version,
  );
}

function ensurePackages() {
  if (packagesAreInstalled()) return;
  process.stdout.write("Installing npm packages...\n");
  const done = spawnSync("npm", ["install", "--no-audit", "--no-fund", "--loglevel=error"], {
    cwd: root,
    stdio: "inherit",
    shell: process.platform === "win32",
  });
  if (done.status !== 0) stop("npm could not install the packages: see its message above.");
}

function ensurePrograms(programs) {
  if (process.platform !== "linux") return;
  const missing = programs.filter((program) => !isOnPath(program));
  if (missing.length === 0) return;
  const packages = missing.map((program) => PROGRAMS[program]).join(" ");
  const isRoot = process.getuid?.() === 0;
  if (!isRoot || !isOnPath("apt-get")) {
    stop(`Missing: ${missing.join(", ")}. Install with: sudo apt-get install ${packages}`);
  }
  process.stdout.write(`Installing ${packages}...\n`);
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  try {
    execFileSync("apt-get", ["update", "-qq"], { env, stdio: "ignore" });
    execFileSync("apt-get", ["install", "-y", "-qq", "--no-install-recommends", ...packages.split(" ")], {
      env,
      stdio: ["ignore", "ignore", "inherit"],
    });
  } catch {
    stop(`Could not install: ${packages}. Install them by hand and start again.`);
  }
}

export function ensureAll({ forTests }) {
  ensureNode();
  ensurePackages();
  ensurePrograms(forTests ? Object.keys(PROGRAMS) : ["chromium", "janus", "ffmpeg"]);
}
