import { readFile } from "node:fs/promises";
import type { ServerResponse } from "node:http";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { FastifyInstance, FastifyReply } from "fastify";
import type { PackageSystem } from "../../build/localPackage";
import { notFound, Refusal } from "../core/refusal";
import type { FeedTransfer, ReleaseFeed } from "./releaseFeed";

/** The update clients ask for the first two, the page only reads a version. */
const MANIFESTS: Record<string, PackageSystem> = {
  "latest-linux.yml": "linux",
  "latest-mac.yml": "mac",
  "latest.yml": "linux",
};
/** The client on macOS takes nothing but a ".zip". The updater behind it is ours, and so are the contents. */
const EXTENSIONS = { linux: "AppImage", mac: "zip" };
const PACKAGE_NAME = /^Quorvane-([\d.]+)\.(AppImage|zip)$/;

/** A troubled download goes out in hundredths. It breaks only after the client has reported some progress. */
const STEP_MS = 200;
const BREAKS_AT_PERCENT = 15;

export function feedRoutes(app: FastifyInstance, feed: ReleaseFeed, webRoot: string) {
  app.get<{ Params: { release: string; file: string } }>(
    "/platforms/:release/:system/:file",
    async (request, reply) => {
      const { release, file } = request.params;
      while (feed.fault === "silent" && !reply.raw.destroyed) await sleep(STEP_MS);
      const [, packaged, extension] = PACKAGE_NAME.exec(file) ?? [];
      const version = packaged ?? (release === "latest" ? feed.latest() : release);
      if (!feed.versions().includes(version)) throw notFound(`Version ${version} is not published.`);
      if (packaged) return sendPackage(reply, feed, version, extension === EXTENSIONS.mac ? "mac" : "linux");
      const system = MANIFESTS[file];
      if (system) return sendManifest(reply, feed, version, system);
      if (!/\.(dmg|exe)$/.test(file)) throw notFound();
      const fileName = file.replace(/\+/g, " ").replace(/[^\w .()-]/g, "_");
      return reply
        .header("content-disposition", `attachment; filename="${fileName}"`)
        .type("application/octet-stream")
        .send("This machine's service has no installers. Start the application with: npm start\n");
    },
  );

  app.get("/release-notes.md", async (_request, reply) => {
    const shipped = await readFile(join(webRoot, "release-notes.md"), "utf8");
    const sections = feed.published().map(releaseNotesOf).join("");
    return reply
      .header("cache-control", "no-cache")
      .type("text/plain; charset=utf-8")
      .send(shipped.replace(/^(?=## )/m, sections));
  });
}

function releaseNotesOf(version: string): string {
  return `## V${version}

### New
- Version ${version} was published by the service on this machine.

### Good to know
- It is the same code as before, under a new version number.
- You stay signed in after the restart.

---

`;
}

async function sendManifest(reply: FastifyReply, feed: ReleaseFeed, version: string, system: PackageSystem) {
  const { bytes, sha512 } = await feed.packageOf(version, system);
  const url = `Quorvane-${version}.${EXTENSIONS[system]}`;
  return reply
    .header("cache-control", "no-store")
    .type("text/yaml")
    .send(`version: ${version}
files:
  - url: ${url}
    sha512: ${sha512}
    size: ${bytes.length}
path: ${url}
sha512: ${sha512}
`);
}

async function sendPackage(reply: FastifyReply, feed: ReleaseFeed, version: string, system: PackageSystem) {
  const { fault } = feed;
  if (fault === "refuse") throw new Refusal(503, "fault", "The feed is told to refuse downloads.");
  const bytes = Buffer.from((await feed.packageOf(version, system)).bytes);
  if (fault === "corrupt") bytes.writeUInt8(~bytes.readUInt8(bytes.length >> 1) & 0xff, bytes.length >> 1);

  const response = reply.hijack().raw;
  const transfer: FeedTransfer = { version, state: "running" };
  feed.transfers.push(transfer);
  response.once("close", () => {
    transfer.state = response.writableFinished ? "completed" : "aborted";
  });
  response.writeHead(200, { "content-type": "application/octet-stream", "content-length": bytes.length });
  if (fault === "slow") await trickle(response, bytes, 100).then(() => response.end());
  else if (fault === "cut") await trickle(response, bytes, BREAKS_AT_PERCENT).then(() => response.destroy());
  else if (fault === "stall") await trickle(response, bytes, BREAKS_AT_PERCENT);
  else response.end(bytes);
}

async function trickle(response: ServerResponse, bytes: Buffer, untilPercent: number): Promise<void> {
  const offsetAt = (percent: number) => Math.round((bytes.length * percent) / 100);
  for (let percent = 0; percent < untilPercent && !response.destroyed; percent++) {
    response.write(bytes.subarray(offsetAt(percent), offsetAt(percent + 1)));
    await sleep(STEP_MS);
  }
}
