import { randomUUID } from "node:crypto";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import type { DevToolsSession } from "../browser/devToolsPipe";
import { BYTES_PATH } from "../wire/messages";

/** A page that was left before it fetched its bytes never will. */
const KEEP_MS = 60_000;

/**
 * Large answers reach the page over http: the browser's own pipe takes seconds for a few megabytes. The
 * page asks at its own origin, and the browser moves the request here.
 */
export class BytesDoor {
  private readonly stored = new Map<string, Uint8Array>();
  private server: Promise<Server> | undefined;

  store(bytes: Uint8Array): string {
    const id = randomUUID();
    this.stored.set(id, bytes);
    setTimeout(() => this.stored.delete(id), KEEP_MS).unref();
    return id;
  }

  /** Must have ended before the page asks for anything stored. */
  async openFor(session: DevToolsSession): Promise<void> {
    this.server ??= this.serve();
    const { port } = (await this.server).address() as AddressInfo;
    session.on("Fetch.requestPaused", ({ requestId, request }) => {
      const id = new URL(request.url).pathname.slice(BYTES_PATH.length);
      session
        .send("Fetch.continueRequest", { requestId, url: `http://127.0.0.1:${port}/${id}` })
        .catch(() => {});
    });
    await session.send("Fetch.enable", { patterns: [{ urlPattern: `*${BYTES_PATH}*` }] });
  }

  private serve(): Promise<Server> {
    const server = createServer((request, response) => {
      const id = request.url?.slice(1) ?? "";
      const bytes = this.stored.get(id);
      this.stored.delete(id);
      response.writeHead(bytes ? 200 : 404, {
        "content-type": "application/octet-stream",
        "content-length": bytes?.length ?? 0,
      });
      response.end(bytes);
    });
    server.unref();
    return new Promise((resolve) => server.listen(0, "127.0.0.1", () => resolve(server)));
  }
}
