import { dirname, join, normalize } from "node:path/posix";

/** The floors of `web/`, lowest first. A folder imports only from lower floors, never from its own. */
export const WEB_FLOORS: readonly (readonly string[])[] = [
  ["lib"],
  ["platform"],
  ["stores"],
  ["ui", "analytics"],
  ["api"],
  ["realtime"],
  ["account", "webrtc", "media", "overlays"],
  ["policy", "hosts"],
  ["playback"],
  ["streaming"],
  ["ingest", "publishing", "scene3d", "updates", "settings"],
  ["sources", "signin", "workspace"],
  ["meeting", "presenter"],
  ["shell"],
];

/** What each root may import besides itself. */
const ROOTS: Readonly<Record<string, readonly string[]>> = {
  "src/shared": [],
  "src/main": ["src/shared"],
  "src/bridge": ["src/shared"],
  web: ["src/shared"],
  local: ["web", "src/shared", "src/main", "src/bridge"],
  scenarios: ["local", "web", "src/shared", "src/main"],
  tools: ["scenarios", "local", "web", "src/shared", "src/main"],
};

/** Static, type-only, dynamic and side-effect imports, and worker URLs. */
const SPECIFIER = /(?:\bfrom|\bimport\s*\(?|\bnew URL\()\s*"([^"]+)"/g;
/** The same without worker URLs: a worker may use the code of the folder that starts it. */
const IMPORT = /(?:\bfrom|\bimport\s*\(?)\s*"([^"]+)"/g;

/** Files that only their own folder may use, and what others use instead. */
const INNER_FILES: Readonly<Record<string, string>> = {
  "web/streaming/store/presentationSetters": "web/streaming/sources and web/streaming/seat/heldRoom",
};

const isTest = (file: string) => /\.test\.tsx?$/.test(file);
const rootOf = (path: string) => Object.keys(ROOTS).find((root) => path.startsWith(`${root}/`));
const webFolderOf = (path: string) => path.split("/")[1] ?? "";
const floorOf = (folder: string) => WEB_FLOORS.findIndex((floor) => floor.includes(folder));

function violationOf(file: string, specifier: string): string | undefined {
  const root = rootOf(file);
  if (!specifier.startsWith(".")) {
    return root === "web" && specifier === "electron" ? "the page cannot import Electron" : undefined;
  }
  const target = normalize(join(dirname(file), specifier));
  const targetRoot = rootOf(target);
  if (!root || !targetRoot) return undefined;
  if (root !== targetRoot) {
    // A unit test may use the fixtures and stand-ins of local/.
    const isFixture = targetRoot === "local" && isTest(file);
    return isFixture || ROOTS[root]?.includes(targetRoot) ? undefined : `${root} cannot import ${targetRoot}`;
  }
  if (root !== "web") return undefined;
  const [from, to] = [webFolderOf(file), webFolderOf(target)];
  if (from === to) return undefined;
  const outer = INNER_FILES[target];
  if (outer && !isTest(file)) return `only ${to} may use it; others use ${outer}`;
  if (floorOf(to) < 0) return `web/${to} is on no floor`;
  if (floorOf(to) === floorOf(from)) return `${from} and ${to} are on the same floor`;
  return floorOf(to) > floorOf(from) ? `${to} is above ${from}` : undefined;
}

/** Returns one message for each import of a file that breaks the layering. `file` is relative to the project. */
export function findLayerViolations(file: string, source: string): string[] {
  if (rootOf(file) === "web" && floorOf(webFolderOf(file)) < 0) {
    return [`${file}: web/${webFolderOf(file)} is on no floor; add it to tools/layers.ts`];
  }
  return [...source.matchAll(SPECIFIER)].flatMap(([, specifier = ""]) => {
    const violation = violationOf(file, specifier);
    return violation ? [`${file}: "${specifier}": ${violation}`] : [];
  });
}

const subfolderOf = (path: string) => {
  const [, folder, subfolder, ...rest] = path.split("/");
  return rest.length > 0 ? `${folder}/${subfolder}` : undefined;
};

/**
 * Returns one message for each pair of subfolders of `web/` that import each other, directly or by way of others.
 * What lies at a folder's top may use its subfolders and be used by them.
 */
export function findSubfolderCycles(sources: ReadonlyMap<string, string>): string[] {
  const imports = new Map<string, Map<string, string>>();
  for (const [file, source] of sources) {
    const from = file.startsWith("web/") ? subfolderOf(file) : undefined;
    if (!from) continue;
    for (const [, specifier = ""] of source.matchAll(IMPORT)) {
      const to = specifier.startsWith(".") && subfolderOf(normalize(join(dirname(file), specifier)));
      if (!to || to === from || to.split("/")[0] !== from.split("/")[0]) continue;
      const targets = imports.get(from) ?? new Map<string, string>();
      imports.set(from, targets.set(to, file));
    }
  }
  const reach = (start: string): Set<string> => {
    const reached = new Set<string>();
    const waiting = [start];
    for (let folder = waiting.pop(); folder; folder = waiting.pop()) {
      for (const next of imports.get(folder)?.keys() ?? []) {
        if (reached.has(next)) continue;
        reached.add(next);
        waiting.push(next);
      }
    }
    return reached;
  };
  return [...imports].flatMap(([from, targets]) =>
    [...targets]
      .filter(([to]) => reach(to).has(from))
      .map(([to, file]) => `${file}: web/${from} imports web/${to}, which leads back to it`),
  );
}
