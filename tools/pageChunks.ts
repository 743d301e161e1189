import { join } from "node:path";
import type { Plugin, Rollup } from "vite";

const web = join(import.meta.dirname, "../web");

/** What people open first. Modules that several of them need are kept together, in one file for each set of pages. */
const PAGES = {
  entry: "shell/entry.ts",
  start: "shell/bootstrap.tsx",
  join: "meeting/meetingVisit.ts",
  room: "meeting/MeetingRoomPage.tsx",
  controls: "meeting/RoomControls.tsx",
  console: "presenter/DesktopPage.tsx",
  signin: "signin/LoginPage.tsx",
  portal: "workspace/OrganizationLayout.tsx",
  updates: "updates/DesktopUpdates.tsx",
} as const;
type Page = keyof typeof PAGES;

/**
 * Lists of all that a package has: following them would give every page the icons and controls of all others. What
 * they lead to is left to the bundler, and needs only `LIBRARIES`.
 */
const LISTS = /\/node_modules\/(lucide-react|radix-ui)\//;
const LIBRARIES = /\/node_modules\/(react|lucide-react\/dist\/esm(?!\/icons))\//;

const idOf = (page: Page) => join(web, PAGES[page]);

function chunkName(pages: Set<Page>): string | undefined {
  // Every page loads these.
  if (pages.has("start")) return pages.has("entry") || pages.has("join") ? "base" : "start";
  if (pages.size === 1) return undefined;
  // The room comes with its visit, and its controls with the room.
  if (pages.has("join")) pages.delete("room");
  if (pages.has("join") || pages.has("room")) pages.delete("controls");
  return [...pages].join("-");
}

/** The chunks that a page loads at once, without those that wait for an `import()`. */
function filesOf(page: Page, bundle: Rollup.OutputBundle): Set<string> {
  const chunks = Object.values(bundle).flatMap((file) => (file.type === "chunk" ? [file] : []));
  const files = new Set<string>();
  const add = (chunk: Rollup.OutputChunk | undefined) => {
    if (!chunk || files.has(chunk.fileName)) return;
    files.add(chunk.fileName);
    for (const name of chunk.imports) add(chunks.find(({ fileName }) => fileName === name));
  };
  add(chunks.find(({ moduleIds }) => moduleIds.includes(idOf(page))));
  return files;
}

/**
 * The entry script only decides what starts first. That is preloaded beside it, so that no script waits for another one
 * to arrive and run.
 */
export function pageChunks(): { plugin: Plugin; nameOf: (id: string) => string | null } {
  const names = new Map<string, string>();
  const plugin: Plugin = {
    name: "page-chunks",
    apply: "build",
    buildEnd() {
      const pagesOf = new Map<string, Page[]>();
      for (const page of Object.keys(PAGES) as Page[]) {
        const reached = new Set([idOf(page)]);
        // A set also visits what is added while it is walked.
        for (const id of reached) {
          if (LISTS.test(id)) continue;
          for (const next of this.getModuleInfo(id)?.importedIds ?? []) reached.add(next);
          pagesOf.set(id, [...(pagesOf.get(id) ?? []), page]);
        }
      }
      for (const [id, pages] of pagesOf) {
        const name = chunkName(new Set(pages));
        if (name) names.set(id, name);
      }
    },
    transformIndexHtml: {
      order: "post",
      handler(html, { bundle = {} }) {
        const urls = (...pages: Page[]) => {
          const files = new Set(pages.flatMap((page) => [...filesOf(page, bundle)]));
          return JSON.stringify([...files].map((file) => `/${file}`));
        };
        const script = `<script>{
      const [, surface] = /^\\/([^/]+)\\/meeting\\/[^/]/.exec(location.pathname) ?? [];
      const scripts = surface === "web" ? ${urls("join")} : surface ? ${urls("start", "room")} : ${urls("start")};
      for (const href of scripts)
        document.head.append(Object.assign(document.createElement("link"), { rel: "modulepreload", crossOrigin: "", href }));
    }</script>`;
        return html.replace("</title>", () => `</title>\n    ${script}`);
      },
    },
  };
  return { plugin, nameOf: (id) => (LIBRARIES.test(id) ? "react" : (names.get(id) ?? null)) };
}
