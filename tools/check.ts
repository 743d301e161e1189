import { spawnSync } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
import { join, sep } from "node:path";
import { projectRoot } from "../local/build/webBuild";
import { findLayerViolations, findSubfolderCycles } from "./layers";

const colors = process.stdout.isTTY ? "force" : "off";
const steps = [
  ["types", "tsc", "-p", "."],
  ["lint and format", "biome", "ci", `--colors=${colors}`, "."],
  ["unused code", "knip"],
] as const;

let failed = false;
for (const [title, program, ...args] of steps) {
  const done = spawnSync("npx", ["--no-install", program, ...args], { cwd: projectRoot, stdio: "inherit" });
  console.log(`${title}: ${done.status === 0 ? "fine" : "FAILED"}`);
  failed ||= done.status !== 0;
}

const sources = new Map(
  ["src", "web", "local", "scenarios", "tools"]
    .flatMap((root) =>
      readdirSync(join(projectRoot, root), { recursive: true, encoding: "utf8" }).map(
        (path) => `${root}/${path.replaceAll(sep, "/")}`,
      ),
    )
    .filter((file) => /\.tsx?$/.test(file))
    .map((file) => [file, readFileSync(join(projectRoot, file), "utf8")]),
);
/** Only `onEachConnection` knows what was missed before a connection. */
const ownConnects = [...sources]
  .filter(([file, source]) => /^web\/(?!realtime\/)/.test(file) && /\.on\(\s*"connect"/.test(source))
  .map(([file]) => `${file}: "connect" is heard by onEachConnection (web/realtime/socket.ts)`);

/** Some presses must go past the controls of a room, and what opens later must lie higher: no element decides alone. */
const OWN_LAYER = /(?<![\w-])(pointer-events-auto|z-[\d[][^\s"'`]*)/g;
/** It lies among the layers of `index.html`, which come before the page's. */
const BEFORE_THE_PAGE = "web/meeting/stage/live/pictureAhead.tsx";
const ownLayers = [...sources]
  .filter(([file]) => /^web\/.*\.tsx$/.test(file) && file !== BEFORE_THE_PAGE)
  .flatMap(([file, source]) =>
    [...source.matchAll(OWN_LAYER)].map(
      ([name]) => `${file}: "${name}": use a named layer, or a "press-" utility`,
    ),
  );

const violations = [
  ...[...sources].flatMap(([file, source]) => findLayerViolations(file, source)),
  ...findSubfolderCycles(sources),
  ...ownConnects,
  ...ownLayers,
];
for (const violation of violations) console.log(violation);
console.log(`import directions, connections and layers: ${violations.length === 0 ? "fine" : "FAILED"}`);

process.exit(failed || violations.length > 0 ? 1 : 0);
