import { gunzipSync } from "node:zlib";
import type { FastifyInstance, FastifyRequest } from "fastify";
import type { Service } from "../service";

export type TelemetryKind = "tracked" | "analytics" | "people" | "webrtc-report" | "crash";

export interface TelemetryRecord {
  at: number;
  kind: TelemetryKind;
  data: unknown;
}

const KEPT = 5_000;

/** Accepts the page's telemetry, responds immediately, and keeps the latest records for inspection. */
export function telemetryRoutes(app: FastifyInstance, { telemetry }: Service) {
  const keep = (kind: TelemetryKind, data: unknown) => {
    telemetry.push({ at: Date.now(), kind, data });
    if (telemetry.length > KEPT) telemetry.splice(0, telemetry.length - KEPT);
  };

  app.post("/track", async (request, reply) => {
    keep("tracked", request.body);
    return reply.code(204).send();
  });

  for (const [path, kind] of [
    ["/mp/track/", "analytics"],
    ["/mp/engage/", "people"],
  ] as const) {
    app.post(path, async (request) => {
      for (const entry of [readAnalytics(request)].flat()) keep(kind, entry);
      return { status: 1, error: null };
    });
  }

  app.post("/api/v1/telemetry/webrtc-report", async (request, reply) => {
    keep("webrtc-report", request.body);
    return reply.code(204).send();
  });

  app.post("/api/:project/envelope/", async (request) => {
    const bytes = bodyBytes(request);
    const text = (request.headers["content-encoding"] === "gzip" ? gunzipSync(bytes) : bytes).toString();
    const [header, ...items] = text.split("\n").filter(Boolean).map(readJson);
    keep("crash", { header, items });
    return {};
  });
}

function bodyBytes({ body }: FastifyRequest): Buffer {
  if (Buffer.isBuffer(body)) return body;
  return Buffer.from(typeof body === "string" ? body : JSON.stringify(body ?? null));
}

/** A form field with JSON in Base64; a beacon sends the same form under another content type. */
function readAnalytics(request: FastifyRequest): unknown {
  const { body } = request;
  const form = Buffer.isBuffer(body) ? Object.fromEntries(new URLSearchParams(body.toString())) : body;
  const data = (form as { data?: unknown } | undefined)?.data;
  if (typeof data !== "string") return form;
  const plain = readJson(data);
  return typeof plain === "string" ? readJson(Buffer.from(data, "base64").toString()) : plain;
}

function readJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}
