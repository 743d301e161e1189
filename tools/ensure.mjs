// Plain JavaScript on purpose: it runs before anything is installed.
import { spawn, spawnSync } from "node:child_process";
import { existsSync, readFileSync, rmSync } from "node:fs";
import { delimiter, join } from "node:path";
import { fileURLToPath } from "node:url";

/** Written so that a Node that is too old gets as far as the line that says so. */
export const root = fileURLToPath(new URL("..", import.meta.url));
/** npm writes it last, so it is missing after an installation that was broken off. */
const installedFile = join(root, "node_modules/.package-lock.json");
const isWindows = process.platform === "win32";

/** Debian's package for each program that the system runs. */
const PROGRAMS = {
  chromium: "chromium",
  "chromium-headless-shell": "chromium-headless-shell",
  "firefox-esr": "firefox-esr",
  janus: "janus",
  ffmpeg: "ffmpeg",
  Xvfb: "xvfb",
  xdotool: "xdotool",
  xprop: "x11-utils",
  convert: "imagemagick",
  "xdg-open": "xdg-utils",
  openssl: "openssl",
  nginx: "nginx-light",
};

/** What `findChromium` takes in its place. */
const CHROMIUM_PROGRAMS = JSON.parse(
  readFileSync(join(root, "local/shell/browser/chromiumPrograms.json"), "utf8"),
);

const ALWAYS = ["chromium", "janus", "ffmpeg"];
/** Lists and names the windows to choose from. */
const WITH_DISPLAY = ["xprop", "xdotool", "convert", "xdg-open"];

/** What a tool runs, by the name of its file. */
function programsOf(tool) {
  switch (tool) {
    case "biome":
    case "build":
    case "check":
    case "package":
      return [];
    case "vitest.mjs":
      return [...ALWAYS, "Xvfb", "xdotool", "convert"];
    case "start":
    case "desktop":
      return process.env.DISPLAY ? [...ALWAYS, ...WITH_DISPLAY] : ALWAYS;
    default:
      return Object.keys(PROGRAMS);
  }
}

export const END_SIGNALS = ["SIGINT", "SIGTERM", "SIGHUP"];

export function stop(line) {
  process.stderr.write(`${line}\n`);
  process.exit(1);
}

function isOnPath(program) {
  // Debian keeps servers in /usr/sbin, which only root's PATH names.
  const folders = [...(process.env.PATH ?? "").split(delimiter), "/usr/sbin"];
  return folders.some((folder) => existsSync(join(folder, program)));
}

function isThere(program) {
  if (program !== "chromium") return isOnPath(program);
  return Boolean(process.env.CHROMIUM) || CHROMIUM_PROGRAMS.some(isOnPath);
}

function ensureNode() {
  const [major = 0, minor = 0] = process.versions.node.split(".").map(Number);
  if (major < 20 || (major === 20 && minor < 19)) {
    stop(`Node ${process.versions.node} is too old: install one from 20.19 to 26.`);
  }
  if (major > 26) process.stderr.write(`Node ${major} is untested. If something fails, use 20 to 26.\n`);
}

/**
 * Runs an installer in a process group of its own: Ctrl+C reaches this process alone, which ends the installer
 * in the way that it bears, and leaves nothing at work in the background.
 */
async function runInstaller(command, args, { interrupt, ...options }) {
  const child = spawn(command, args, { cwd: root, detached: !isWindows, ...options });
  let isInterrupted = false;
  const onSignal = () => {
    if (isInterrupted) return;
    isInterrupted = true;
    interrupt(child);
  };
  for (const signal of END_SIGNALS) process.on(signal, onSignal);
  let complaint = "";
  child.stderr?.setEncoding("utf8").on("data", (text) => {
    complaint += text;
  });
  const status = await new Promise((resolve) => {
    child.once("close", resolve);
    child.once("error", resolve);
  });
  for (const signal of END_SIGNALS) process.off(signal, onSignal);
  if (isInterrupted) process.exit(130);
  return { isDone: status === 0, complaint: complaint.trim() };
}

function packagesAreInstalled() {
  if (!existsSync(installedFile)) return false;
  const wanted = JSON.parse(readFileSync(join(root, "package-lock.json"), "utf8")).packages;
  const installed = JSON.parse(readFileSync(installedFile, "utf8")).packages;
  // Optional packages are often for another system and stay away.
  return Object.entries(wanted).every(
    ([path, entry]) =>
      path === "" || entry.optional || entry.peer || installed[path]?.version === entry.version,
  );
}

async function ensurePackages() {
  if (packagesAreInstalled()) return;
  process.stdout.write("Installing npm packages...\n");
  // Whole packages stay for programs that run at this moment. The lock file stays as it is in both cases.
  const command = existsSync(installedFile) ? ["install", "--no-save"] : ["ci"];
  rmSync(installedFile, { force: true });
  const { isDone } = await runInstaller("npm", [...command, "--no-audit", "--no-fund", "--loglevel=error"], {
    stdio: "inherit",
    shell: isWindows,
    // On a gentler signal, npm first installs everything and then removes it.
    interrupt: (npm) => (isWindows ? npm.kill() : process.kill(-npm.pid, "SIGKILL")),
  });
  if (!isDone) stop("npm could not install the packages: see its message above.");
}

/** Root needs no help; others may be allowed to act as root without a password. */
function findWayToRoot() {
  if (!isOnPath("apt-get")) return undefined;
  if (process.getuid() === 0) return [];
  const mayActAsRoot =
    isOnPath("sudo") && spawnSync("sudo", ["-n", "true"], { stdio: "ignore" }).status === 0;
  return mayActAsRoot ? ["sudo", "-n"] : undefined;
}

async function ensurePrograms(programs) {
  if (process.platform !== "linux") {
    if (programs.length > 0)
      process.stderr.write("This is made for Linux. Elsewhere, parts of it are missing.\n");
    return;
  }
  const missing = programs.filter((program) => !isThere(program));
  if (missing.length === 0) return;
  const packages = missing.map((program) => PROGRAMS[program]);
  const asRoot = findWayToRoot();
  if (!asRoot) {
    stop(`Missing: ${missing.join(", ")}. On Debian: sudo apt-get install ${packages.join(" ")}`);
  }
  process.stdout.write(`Installing ${packages.join(" ")}...\n`);
  const [command, ...first] = [...asRoot, "env", "DEBIAN_FRONTEND=noninteractive", "apt-get", "-qq"];
  const aptGet = (...args) =>
    runInstaller(command, [...first, ...args], {
      stdio: ["ignore", "ignore", "pipe"],
      // It breaks a download off at once; packages half unpacked would keep everybody from installing anything.
      interrupt: (apt) => {
        process.stdout.write("Ending as soon as apt-get can stop without harm...\n");
        apt.kill("SIGINT");
      },
    });
  // An old list of packages names files that the server no longer has; without a server the old one may do.
  await aptGet("update");
  const systemctl = (...args) =>
    spawnSync(command, [...first.slice(0, -2), "systemctl", ...args], { stdio: "ignore" });
  // Debian would start nginx on port 80, now and at each boot. Scenarios start their own.
  const isNewServer = missing.includes("nginx") && existsSync("/run/systemd/system");
  if (isNewServer) systemctl("mask", "nginx");
  const { isDone, complaint } = await aptGet("install", "-y", "--no-install-recommends", ...packages);
  if (isNewServer) for (const step of ["unmask", "disable"]) systemctl(step, "nginx");
  if (!isDone) stop(`${complaint}\nCould not install: ${packages.join(" ")}.`);
}

export async function ensureAll(tool) {
  ensureNode();
  // First, because it may end with a line that says what is missing.
  await ensurePrograms(programsOf(tool));
  await ensurePackages();
}
