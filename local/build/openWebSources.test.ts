/*
 * Runs the source server as middleware on a real HTTP server, then follows the page's own script
 * tag to a compiled module.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, test } from "vitest";
import { openWebSources } from "./openWebSources";
import { projectRoot } from "./webBuild";

test("the pages run from their sources, and nothing else of the project is served", async () => {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const sources = await openWebSources(server);
  server.on("request", sources.answer);
  try {
    const { port } = server.address() as AddressInfo;
    const ask = (path: string) => fetch(`http://localhost:${port}${path}`);
    // The address comes from the transformed HTML, so it already carries the base path.
    const [, entry = ""] = /src="([^"]+entry\.ts)"/.exec(await sources.html()) ?? [];
    expect(await (await ask(entry)).text()).toContain("/shell/bootstrap.tsx");
    expect((await ask("/ffmpeg/ffmpeg-core.js")).status).toBe(200);
    // The file exists, but the project's root is not among the folders in `fs.allow`.
    expect((await ask(`/sources/@fs${join(projectRoot, "package.json")}`)).status).toBe(403);
  } finally {
    await sources.close();
    server.close();
  }
});
