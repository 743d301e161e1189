import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import tailwindcss from "@tailwindcss/vite";
import { defineConfig, type Plugin } from "vite";

function readBuildId(): string {
  try {
    return execFileSync("git", ["rev-parse", "--short=9", "HEAD"], {
      encoding: "utf8",
      stdio: ["ignore", "pipe", "ignore"],
    }).trim();
  } catch {
    return Date.now().toString(36);
  }
}

const { version } = JSON.parse(readFileSync(new URL("package.json", import.meta.url), "utf8"));
const buildId = process.env.BUILD_ID || readBuildId();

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

export default defineConfig({
  root: "web",
  envDir: "..",
  publicDir: "public",
  plugins: [tailwindcss(), versionFile, stylesAfterBootLoader],
  define: { __BUILD_ID__: JSON.stringify(buildId), __APP_VERSION__: JSON.stringify(version) },
  build: {
    outDir: "../build/web",
    emptyOutDir: true,
    target: "es2022",
    // In kB before compression; what counts is the compressed script of the first view, which the bench measures.
    chunkSizeWarningLimit: 800,
    rolldownOptions: {
      onLog(level, log, report) {
        // Libraries mark their modules for server rendering, which means nothing here.
        if (log.code !== "MODULE_LEVEL_DIRECTIVE") report(level, log);
      },
    },
  },
});
