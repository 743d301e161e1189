import { readFile, stat } from "node:fs/promises";
import type { IncomingMessage, ServerResponse } from "node:http";
import { join, normalize, sep } from "node:path";
import fastifyStatic from "@fastify/static";
import type { FastifyInstance, FastifyReply, FastifyRequest } from "fastify";
import { notFound } from "../core/refusal";

/** The application straight from its sources, in place of a build. */
export interface SourcePages {
  /** Returns the page that loads them. */
  html(): Promise<string>;
  /** Everything below these paths is theirs. */
  paths: readonly string[];
  answer(request: IncomingMessage, response: ServerResponse): void;
}

interface Pages {
  /** The built application, or its public files only when it comes from `sources`. */
  webRoot: string;
  sources?: SourcePages;
  /** Pages made for scenarios, under "/scenarios/". */
  scenarioRoot?: string;
  /** The build id reported to the application as published, when it differs from the one served. */
  publishedBuildId(): string | undefined;
  /** Returns a script that runs in every HTML page before the page's own. */
  headScript(request: FastifyRequest): Promise<string>;
}

const MEDIA_PATH = /^\/(dam|dam-byos3|out|mediamtx|forensic)\//;

export async function servePages(app: FastifyInstance, pages: Pages) {
  const { webRoot, sources, scenarioRoot, publishedBuildId, headScript } = pages;
  await app.register(fastifyStatic, { root: webRoot, serve: false, preCompressed: true });

  app.get("/version.json", async (_request, reply) => {
    const buildId = publishedBuildId() ?? (await builtId(webRoot));
    return reply.header("cache-control", "no-store").send({ buildId });
  });

  async function send(reply: FastifyReply, root: string, file: string) {
    if (!file.endsWith(".html")) return sendFile(reply, root, file);
    const page = await readFile(join(root, file), "utf8").catch(() => Promise.reject(notFound()));
    return sendPage(reply, page);
  }

  async function sendPage(reply: FastifyReply, page: string) {
    const script = `<script>${await headScript(reply.request)}</script>`;
    return reply
      .header("cache-control", "no-cache")
      .type("text/html; charset=utf-8")
      .send(page.replace("<script", () => `${script}<script`));
  }

  app.setNotFoundHandler(async (request, reply) => {
    const path = decodePath(request.url);
    const isPageRequest = request.method === "GET" || request.method === "HEAD";
    if (!isPageRequest || path === undefined || path.startsWith("/api/")) throw notFound();
    if (scenarioRoot && path.startsWith("/scenarios/")) {
      const file = await fileBelow(scenarioRoot, path.slice("/scenarios/".length));
      if (file === undefined) throw notFound("There is no such scenario page.");
      return send(reply, scenarioRoot, file);
    }
    if (sources?.paths.some((folder) => path.startsWith(folder))) {
      reply.hijack();
      return sources.answer(request.raw, reply.raw);
    }
    const file = await fileBelow(webRoot, path);
    if (file !== undefined) return send(reply, webRoot, file);
    // Serving the HTML page for a missing script would fail later and far less clearly.
    if (/^\/(assets|ffmpeg)\//.test(path) || MEDIA_PATH.test(path)) throw notFound();
    return sources ? sendPage(reply, await sources.html()) : send(reply, webRoot, "index.html");
  });
}

async function builtId(webRoot: string): Promise<string> {
  try {
    const { buildId } = JSON.parse(await readFile(join(webRoot, "version.json"), "utf8"));
    return String(buildId);
  } catch {
    return "dev";
  }
}

function decodePath(url: string): string | undefined {
  try {
    return decodeURIComponent(url.split("?")[0] ?? "/");
  } catch {
    return undefined;
  }
}

/** The path of the file below the folder; a folder stands for its index page. */
export async function fileBelow(root: string, path: string): Promise<string | undefined> {
  const folder = normalize(root + sep);
  const file = normalize(join(folder, path));
  if (!file.startsWith(folder)) return undefined;
  for (const candidate of [file, join(file, "index.html")]) {
    const info = await stat(candidate).catch(() => undefined);
    if (info?.isFile()) return candidate.slice(folder.length);
  }
  return undefined;
}

export function sendFile(reply: FastifyReply, root: string, file: string) {
  if (file.startsWith(`assets${sep}`)) {
    return reply.sendFile(file, root, { maxAge: "365d", immutable: true });
  }
  return reply.header("cache-control", "no-cache").sendFile(file, root, { cacheControl: false });
}
