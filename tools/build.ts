import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { buildRelease, projectRoot } from "../local/build/webBuild";

const { pages, sourceMaps } = await buildRelease();
const settings = await readFile(join(projectRoot, "web/platform/settings.ts"), "utf8");
const empty = [...settings.matchAll(/\benv\.(VITE_(?!DEV_)\w+)(?: \?\? ""|\?\.trim)/g)]
  .map(([, name = ""]) => name)
  .filter((name) => !process.env[name]);
if (empty.length > 0) console.warn(`Not set: ${empty.join(", ")}`);
console.log(`The pages to serve: ${pages}`);
console.log(`For crash reports, not to be served: ${sourceMaps}`);
