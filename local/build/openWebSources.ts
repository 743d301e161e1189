import { readFile } from "node:fs/promises";
import type { Server } from "node:http";
import { join } from "node:path";
import react from "@vitejs/plugin-react";
import { createServer } from "vite";
import { LOCAL_SETTINGS, projectRoot, setDefaults } from "./webBuild";

/** Apart from the pages' own paths, which bear the names of some source folders. */
const BASE = "/sources/";

/** Loading hundreds of sources takes longer than the page waits before it blames the network. */
const PATIENCE = "<script>clearTimeout(window.__loadFallbackTimeout)</script>";

const FIRST_OPENED = [
  "/shell/entry.ts",
  "/shell/bootstrap.tsx",
  "/meeting/MeetingRoomPage.tsx",
  "/presenter/DesktopPage.tsx",
];

interface SourceOptions {
  /** Puts each saved change on the pages that are open. */
  isWatching?: boolean;
  /** For the bundled packages. Two processes that fill the same one disturb each other. */
  cacheDir?: string;
}

/** Serves the pages without a build. */
export async function openWebSources(server: Server, { isWatching = true, cacheDir }: SourceOptions = {}) {
  setDefaults(LOCAL_SETTINGS);
  // A build in the same process has declared it a production one, and React would come without its StrictMode.
  process.env.NODE_ENV = "development";
  const webFolder = join(projectRoot, "web");
  const vite = await createServer({
    configFile: join(projectRoot, "vite.config.ts"),
    base: BASE,
    cacheDir,
    appType: "custom",
    logLevel: "warn",
    plugins: [react()],
    // The id that the service names when there is no build.
    define: { __BUILD_ID__: JSON.stringify("dev") },
    server: {
      middlewareMode: true,
      hmr: { server },
      ...(!isWatching && { watch: null }),
      // Not all of the project: `data/` holds people's sessions.
      fs: { allow: ["web", "src/shared", "node_modules"].map((folder) => join(projectRoot, folder)) },
    },
    // A package that is only found later would reload the pages.
    optimizeDeps: { entries: ["index.html", "**/*.worker.ts"] },
  });
  return {
    watcher: vite.watcher,
    paths: [BASE, "/ffmpeg/"],
    html: async () => {
      const page = await readFile(join(webFolder, "index.html"), "utf8");
      return vite.transformIndexHtml("/index.html", page.replace("</body>", `${PATIENCE}</body>`));
    },
    answer: vite.middlewares,
    /** The first page would otherwise wait for the compiler. */
    async warmUp() {
      await Promise.all(FIRST_OPENED.map((path) => vite.warmupRequest(path)));
      await vite.waitForRequestsIdle();
    },
    close: () => vite.close(),
  };
}
