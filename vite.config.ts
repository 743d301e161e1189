import { createReadStream, readFileSync } from "node:fs";
import { copyFile, mkdir } from "node:fs/promises";
import { basename, join } from "node:path";
import tailwindcss from "@tailwindcss/vite";
import { defineConfig, type Plugin } from "vite";
import { pageChunks } from "./tools/pageChunks.ts";

const { version } = JSON.parse(readFileSync(new URL("package.json", import.meta.url), "utf8"));
const buildId = process.env.BUILD_ID || "local";

/** An open page compares this file with the build it runs, to learn that a newer one is deployed. */
const versionFile: Plugin = {
  name: "version-file",
  apply: "build",
  generateBundle() {
    this.emitFile({ type: "asset", fileName: "version.json", source: JSON.stringify({ buildId }) });
  },
};

/** In the head, the application's style sheet would hold back the first paint of the boot loader. */
const stylesAfterBootLoader: Plugin = {
  name: "styles-after-boot-loader",
  apply: "build",
  transformIndexHtml: {
    order: "post",
    handler(html) {
      const links: string[] = [];
      const rest = html.replace(/\s*<link rel="stylesheet"[^>]*>/g, (link) => {
        links.push(link);
        return "";
      });
      return rest.replace("</body>", `${links.join("")}\n  </body>`);
    },
  },
};

/** FFmpeg's workers load these by URL, from this origin only. They stay separate files: the core is GPL. */
const FFMPEG_FILES = [
  "core/dist/esm/ffmpeg-core.js",
  "core/dist/esm/ffmpeg-core.wasm",
  "ffmpeg/dist/esm/worker.js",
  "ffmpeg/dist/esm/const.js",
  "ffmpeg/dist/esm/errors.js",
];

const ffmpegFiles: Plugin = {
  name: "ffmpeg-files",
  // Like the other public files, they belong to the application only.
  apply: ({ publicDir }) => publicDir !== false,
  configureServer({ middlewares }) {
    middlewares.use("/ffmpeg", (request, response, next) => {
      const file = FFMPEG_FILES.find((path) => request.url === `/${basename(path)}`);
      if (!file) return next();
      response.setHeader("content-type", file.endsWith(".wasm") ? "application/wasm" : "text/javascript");
      createReadStream(join(import.meta.dirname, "node_modules/@ffmpeg", file)).pipe(response);
    });
  },
  async writeBundle({ dir = "" }) {
    const folder = join(dir, "ffmpeg");
    await mkdir(folder, { recursive: true });
    for (const file of FFMPEG_FILES) {
      await copyFile(join(import.meta.dirname, "node_modules/@ffmpeg", file), join(folder, basename(file)));
    }
  },
};

const chunks = pageChunks();

export default defineConfig({
  root: "web",
  // Settings come from the environment alone: a file would count for some of them only, and not for the build's hash.
  envDir: false,
  publicDir: "public",
  plugins: [tailwindcss(), versionFile, stylesAfterBootLoader, ffmpegFiles, chunks.plugin],
  define: { __BUILD_ID__: JSON.stringify(buildId), __APP_VERSION__: JSON.stringify(version) },
  build: {
    outDir: "../build/web",
    emptyOutDir: true,
    target: "es2022",
    // In kB before compression, above the 3D library with its decoder, which is loaded on demand. What counts is the
    // compressed script of the first view, which the bench measures.
    chunkSizeWarningLimit: 4000,
    rolldownOptions: {
      // Reads only those modules of lucide-react and radix-ui that are used.
      experimental: { lazyBarrel: true },
      output: {
        codeSplitting: {
          includeDependenciesRecursively: false,
          groups: [{ debugName: "pages", name: chunks.nameOf }],
        },
      },
      onLog(level, log, report) {
        // Libraries mark their modules for server rendering, which means nothing here.
        if (log.code !== "MODULE_LEVEL_DIRECTIVE") report(level, log);
      },
    },
  },
});
