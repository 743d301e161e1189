import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { projectRoot } from "../local/build/webBuild";

const READ = /\benv\.((?:VITE|DESKTOP)_[A-Z_]+)/g;

const settingsReadIn = (folder: string): string[] =>
  readdirSync(join(projectRoot, folder), { recursive: true, encoding: "utf8" })
    .filter((path) => /\.tsx?$/.test(path) && !path.includes(".test."))
    .flatMap((path) => [...readFileSync(join(projectRoot, folder, path), "utf8").matchAll(READ)])
    .map(([, name = ""]) => name);

test("docs/configuration.md lists every setting that the page and the desktop app read", () => {
  const documented = readFileSync(join(projectRoot, "docs/configuration.md"), "utf8");
  const settings = [...settingsReadIn("web"), ...settingsReadIn("src")];
  expect(settings).toContain("VITE_ANALYTICS_TOKEN");
  expect(settings.filter((name) => !documented.includes(`\`${name}\``))).toEqual([]);
});
