import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { createWriteStream } from "node:fs";
import { mkdir, rename, rm } from "node:fs/promises";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { dirname, join, relative, sep } from "node:path";
import { finished, pipeline } from "node:stream/promises";
import { BucketFaults } from "./bucketFaults";
import { type PutGrant, presignPut, verifyPut } from "./presignedUrl";

const URL_LIFE_MS = 60 * 60 * 1000;
const LOGGED_REQUESTS = 5_000;

export interface BucketOptions {
  /** Objects are files below this folder. */
  root: string;
  secret: string;
  /** Tried first, so that URLs signed before a restart stay valid. */
  preferredPort?: number;
  /** Whether CORS allows the pages of this origin to write the object. */
  allowsPage(origin: string, key: string): boolean;
}

export interface BucketRequest {
  at: number;
  method: string;
  key: string;
  bytes: number;
  hasCredentials: boolean;
  /** Absent while pending, and when the connection broke. */
  status?: number;
}

export type Bucket = Awaited<ReturnType<typeof startBucket>>;

/** An object store on an origin of its own that accepts nothing but presigned PUTs, as strictly as S3. */
export async function startBucket({ root, secret, preferredPort = 0, allowsPage }: BucketOptions) {
  const faults = new BucketFaults();
  const requests: BucketRequest[] = [];
  const settings = { urlLifeMs: URL_LIFE_MS };
  const incoming = join(root, "incoming");
  await rm(incoming, { recursive: true, force: true });
  await mkdir(incoming, { recursive: true });

  /** Returns the status. The object appears whole or not at all. */
  async function store(request: IncomingMessage, key: string, cutAfterBytes: number): Promise<number> {
    const temporary = join(incoming, randomUUID());
    try {
      await pipeline(
        request,
        async function* (chunks: AsyncIterable<Buffer>) {
          let received = 0;
          for await (const chunk of chunks) {
            await faults.transmit(chunk.length);
            received += chunk.length;
            if (received >= cutAfterBytes) throw new Error("Cut on request.");
            yield chunk;
          }
        },
        createWriteStream(temporary),
      );
      // A folder that is gone was removed with its asset: a late PUT must not bring it back.
      return await rename(temporary, join(root, key)).then(
        () => 200,
        () => 404,
      );
    } finally {
      await rm(temporary, { force: true });
    }
  }

  async function put(request: IncomingMessage, url: URL, { key, bytes, hasCredentials }: BucketRequest) {
    if (request.method !== "PUT") return 403;
    if (hasCredentials) return 400;
    if (request.headers["content-length"] === undefined) return 411;
    const contentType = request.headers["content-type"] ?? "";
    const grant = verifyPut(secret, { key, query: url.searchParams, contentType });
    if (!grant || grant.expiresAtMs <= Date.now()) return 403;
    if (bytes > (grant.maxBytes ?? bytes)) return 413;
    const fault = faults.take(key);
    if (typeof fault === "number") return fault;
    if (fault === "hold") await faults.untilCleared();
    return store(request, key, fault === "cut" ? bytes / 2 : Number.POSITIVE_INFINITY);
  }

  async function handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = new URL(request.url ?? "/", "http://bucket");
    const record: BucketRequest = {
      at: Date.now(),
      method: request.method ?? "",
      key: decodeURIComponent(url.pathname.slice(1)),
      bytes: Number(request.headers["content-length"] ?? 0),
      hasCredentials: "authorization" in request.headers || "cookie" in request.headers,
    };
    if (requests.push(record) > LOGGED_REQUESTS) requests.shift();
    await faults.transmit(0);

    const pageOrigin = request.headers.origin ?? "";
    const isAllowed = allowsPage(pageOrigin, record.key);
    response.setHeader("vary", "Origin");
    if (isAllowed) response.setHeader("access-control-allow-origin", pageOrigin);
    if (isAllowed && request.method === "OPTIONS") {
      response.setHeader("access-control-allow-methods", "PUT");
      response.setHeader("access-control-allow-headers", "content-type, cache-control");
      record.status = 200;
    } else {
      record.status = await put(request, url, record);
    }
    // A browser that is answered while it still sends reports a network error instead of the status.
    await finished(request.resume());
    if (record.status === 200) response.end();
    else
      response.writeHead(record.status, { "content-type": "application/xml" }).end(errorXml(record.status));
  }

  const server = createServer({ requestTimeout: 0 }, (request, response) => {
    handle(request, response).catch(() => response.destroy());
  });
  const listen = (port: number) => once(server.listen(port, "127.0.0.1"), "listening");
  await listen(preferredPort).catch(() => listen(0));
  const { port } = server.address() as AddressInfo;
  const origin = `http://localhost:${port}`;

  return {
    origin,
    port,
    faults,
    settings,
    /** The latest requests, oldest first. */
    requests,

    /** Returns a URL for writing `file`, which lies below the root. Deleting its folder revokes the URL. */
    async presign(file: string, limits: Pick<PutGrant, "contentType" | "maxBytes">): Promise<string> {
      const parts = relative(root, file).split(sep);
      if (parts[0] === "..") throw new Error(`${file} lies outside the bucket`);
      await mkdir(dirname(file), { recursive: true });
      const expiresAtMs = Date.now() + settings.urlLifeMs;
      return presignPut(origin, secret, { key: parts.join("/"), expiresAtMs, ...limits });
    },

    async stop(): Promise<void> {
      const closed = once(server.close(), "close");
      server.closeAllConnections();
      faults.clear();
      await closed;
    },
  };
}

const ERROR_CODES: Readonly<Record<number, string>> = {
  400: "InvalidArgument",
  403: "AccessDenied",
  404: "NoSuchBucket",
  411: "MissingContentLength",
  413: "EntityTooLarge",
  503: "SlowDown",
};

const errorXml = (status: number) =>
  `<?xml version="1.0" encoding="UTF-8"?>\n<Error><Code>${ERROR_CODES[status] ?? "InternalError"}</Code></Error>`;
