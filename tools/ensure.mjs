// Plain JavaScript on purpose: it runs before anything is installed.
import { spawnSync } from "node:child_process";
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
  xprop: "x11-utils",
  convert: "imagemagick",
  "xdg-open": "xdg-utils",
};

const ALWAYS = ["chromium", "janus", "ffmpeg"];
/** Lists and names the windows to choose from. */
const WITH_DISPLAY = ["xprop", "xdotool", "convert", "xdg-open"];

/** What a tool runs, by the name of its file. */
function programsOf(tool) {
  switch (tool) {
    case "build":
    case "check":
      return [];
    case "start":
    case "desktop":
      return process.env.DISPLAY ? [...ALWAYS, ...WITH_DISPLAY] : ALWAYS;
    default:
      return Object.keys(PROGRAMS);
  }
}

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
  // Where nothing is installed yet, exactly what the lock file says; else only what is missing.
  const command = existsSync(join(root, "node_modules")) ? "install" : "ci";
  const done = spawnSync("npm", [command, "--no-audit", "--no-fund", "--loglevel=error"], {
    cwd: root,
    stdio: "inherit",
    shell: process.platform === "win32",
  });
  if (done.status !== 0) stop("npm could not install the packages: see its message above.");
}

/** Root needs no help; others may be allowed to act as root without a password. */
function findWayToRoot() {
  if (!isOnPath("apt-get")) return undefined;
  if (process.getuid() === 0) return [];
  const mayActAsRoot =
    isOnPath("sudo") && spawnSync("sudo", ["-n", "true"], { stdio: "ignore" }).status === 0;
  return mayActAsRoot ? ["sudo", "-n"] : undefined;
}

function ensurePrograms(programs) {
  if (process.platform !== "linux") return;
  const missing = programs.filter((program) => !isOnPath(program));
  if (missing.length === 0) return;
  const packages = missing.map((program) => PROGRAMS[program]);
  const asRoot = findWayToRoot();
  if (!asRoot) {
    stop(`Missing: ${missing.join(", ")}. On Debian: sudo apt-get install ${packages.join(" ")}`);
  }
  process.stdout.write(`Installing ${packages.join(" ")}...\n`);
  const aptGet = (...args) => {
    const [command, ...rest] = [
      ...asRoot,
      "env",
      "DEBIAN_FRONTEND=noninteractive",
      "apt-get",
      "-qq",
      ...args,
    ];
    const done = spawnSync(command, rest, { encoding: "utf8", stdio: ["ignore", "pipe", "pipe"] });
    return done.status === 0 ? undefined : done.stderr.trim();
  };
  // An old list of packages names files that the server no longer has; without a server the old one may do.
  aptGet("update");
  const complaint = aptGet("install", "-y", "--no-install-recommends", ...packages);
  if (complaint !== undefined) stop(`${complaint}\nCould not install: ${packages.join(" ")}.`);
}

export function ensureAll(tool) {
  ensureNode();
  ensurePackages();
  ensurePrograms(programsOf(tool));
}
