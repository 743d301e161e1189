import { execFileSync, spawnSync } from "node:child_process";
import { access, copyFile, mkdir, open, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { developmentSettings } from "../local/build/buildForHost";
import { buildDesktop, DESKTOP_FILES } from "../local/build/desktopBuild";
import { projectRoot } from "../local/build/webBuild";
import { schemeOf } from "../src/main/modules/core/appConfig";
import { Files } from "../src/main/modules/core/constants";
import {
  resolveUpdateFeed,
  UPDATE_ENVIRONMENTS,
  type UpdateSettings,
} from "../src/main/modules/updates/updateFeed";

/** Fetched on demand: it brings some 280 packages that nothing else needs. */
const BUILDER = "electron-builder@26.18.1";
/** Loaded by name at run time; every other library is bundled. */
const RUNTIME_DEPENDENCY = "@sentry/node";

/** The first bytes of a file that holds code for several processors. */
const UNIVERSAL_MAGIC = new Set([0xcafebabe, 0xcafebabf]);
/** The builder notarises with either of them. */
const NOTARISATION = [
  ["APPLE_API_KEY", "APPLE_API_KEY_ID", "APPLE_API_ISSUER"],
  ["APPLE_ID", "APPLE_APP_SPECIFIC_PASSWORD", "APPLE_TEAM_ID"],
];

const stage = join(projectRoot, "build/package/app");

function fail(message: string): never {
  console.error(message);
  process.exit(1);
}

function readAppConfig(env: NodeJS.ProcessEnv) {
  if (!env.DESKTOP_START_URL) fail("Set DESKTOP_START_URL to the service's origin.");
  const updates: UpdateSettings = {
    updateEnv: env.UPDATE_ENV || undefined,
    updateBaseUrls: Object.fromEntries(
      UPDATE_ENVIRONMENTS.map((name) => [name, env[`UPDATE_URL_${name.toUpperCase()}`] || undefined]),
    ),
  };
  if (!updates.updateEnv) console.warn("UPDATE_ENV is not set: this build will not update itself.");
  else if (!resolveUpdateFeed(updates)) {
    fail(
      `UPDATE_ENV is one of ${UPDATE_ENVIRONMENTS.join(", ")}, and needs its UPDATE_URL_* set to an https URL.`,
    );
  }
  return {
    DESKTOP_START_URL: env.DESKTOP_START_URL,
    DESKTOP_APP_NAME: env.DESKTOP_APP_NAME || developmentSettings.DESKTOP_APP_NAME,
    DESKTOP_SENTRY_DSN: env.DESKTOP_SENTRY_DSN || undefined,
    ...updates,
  };
}

/** Both halves of the universal app hold the same file, which then has to serve both processors. */
async function checkMacEngine(): Promise<void> {
  const path = join(projectRoot, "assets/platform/mac", Files.NATIVE_ADDON);
  const file = await open(path).catch(() => fail(`The capture engine is missing: ${path}`));
  const { buffer } = await file.read(Buffer.alloc(4), 0, 4, 0).finally(() => file.close());
  if (!UNIVERSAL_MAGIC.has(buffer.readUInt32BE())) {
    fail(`${path} is for one processor only. Join its builds for arm64 and x86_64 with "lipo -create".`);
  }
}

/** The builder itself only notes a missing folder, and goes on. */
async function checkWindowsEngine(): Promise<void> {
  const path = join(projectRoot, "assets/platform/win", Files.NATIVE_ADDON);
  await access(path).catch(() => fail(`The capture engine is missing: ${path}`));
}

function warnWithoutNotarisation(env: NodeJS.ProcessEnv): void {
  if (NOTARISATION.some((names) => names.every((name) => env[name]))) return;
  const choices = NOTARISATION.map((names) => names.join(", ")).join(" or ");
  console.warn(`macOS will refuse the downloaded app, which is not notarised: set ${choices}.`);
}

function readCommit(): string | undefined {
  return spawnSync("git", ["rev-parse", "HEAD"], { cwd: projectRoot, encoding: "utf8" }).stdout?.trim();
}

/** Through npm's own script: on Windows "npm" is a batch file, which only a shell could start. */
function npm(...args: string[]): void {
  const script = process.env.npm_execpath ?? fail('Run this as "npm run package".');
  try {
    execFileSync(process.execPath, [script, ...args], { cwd: stage, stdio: "inherit" });
  } catch {
    fail(`"npm ${args[0]}" failed.`);
  }
}

const appConfig = readAppConfig(process.env);
const scheme = schemeOf(appConfig.DESKTOP_APP_NAME) ?? fail("DESKTOP_APP_NAME is empty.");
const [target = ""] = process.argv.slice(2);
if (process.platform === "darwin" && !/^(-w|--win)/.test(target)) {
  await checkMacEngine();
  warnWithoutNotarisation(process.env);
} else {
  await checkWindowsEngine();
}
const project = JSON.parse(await readFile(join(projectRoot, "package.json"), "utf8"));
// A description of its own: the builder packs every dependency, and the project's include the page's.
const files = {
  "package.json": {
    // Names the folder of the installation on Windows, and that of the user's data on macOS.
    name: scheme,
    version: project.version,
    description: project.description,
    author: "Tessavon",
    main: "main.cjs",
    dependencies: { [RUNTIME_DEPENDENCY]: project.dependencies[RUNTIME_DEPENDENCY] },
  },
  "app-config.json": appConfig,
  "build-info.json": { commitSha: readCommit() },
};

const builderConfig = {
  extends: `file:${join(projectRoot, "electron-builder.yml")}`,
  electronVersion: project.devDependencies.electron,
  // An app with another name, such as one for staging, is installed beside this one and doesn't replace it.
  appId: `com.tessavon.${scheme.replace(/^tessavon-/, "").replace(/[^a-z0-9-]/g, "-")}`,
  productName: appConfig.DESKTOP_APP_NAME,
  // macOS takes a scheme only from the package, and the app registers the one that follows its name.
  protocols: [{ name: appConfig.DESKTOP_APP_NAME, schemes: [scheme] }],
};
const builderConfigFile = join(projectRoot, "build/package/electron-builder.json");

const bundled = await buildDesktop({
  outDir: join(projectRoot, "build/package/bundle"),
  bundlesPackages: true,
});
await rm(stage, { recursive: true, force: true });
await mkdir(stage, { recursive: true });
await Promise.all([
  ...DESKTOP_FILES.map((name) => copyFile(join(bundled, name), join(stage, name))),
  ...Object.entries(files).map(([name, value]) =>
    writeFile(join(stage, name), JSON.stringify(value, null, 2)),
  ),
  writeFile(builderConfigFile, JSON.stringify(builderConfig, null, 2)),
  // Keeps the tested versions; npm drops the entries that are not needed here.
  copyFile(join(projectRoot, "package-lock.json"), join(stage, "package-lock.json")),
]);
// The optional packages are binaries for this machine, which only serve build plugins.
npm("install", "--omit=optional", "--no-audit", "--no-fund");
npm(
  ...["exec", "--yes", "--", BUILDER, "--publish", "never"],
  ...["--config", builderConfigFile],
  ...process.argv.slice(2),
);
