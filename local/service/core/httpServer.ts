import { setTimeout as sleep } from "node:timers/promises";
import { gzipSync } from "node:zlib";
import cookie from "@fastify/cookie";
import fastify, { type FastifyInstance, type FastifyReply, type FastifyRequest } from "fastify";
import { isLoopbackHost } from "../../origins";
import type { Service } from "../service";
import { bearerOf } from "./callerOf";
import { isNestedTooDeeply } from "./readInput";
import { Refusal } from "./refusal";
import type { Roughness } from "./roughness";
import { roughRequests } from "./roughRequests";

const BODY_LIMIT = 64 * 1024 * 1024;
/** Of a larger body only its size is recorded: thousands of requests are kept in memory. */
const RECORDED_BODY_LIMIT = 16 * 1024;

type HttpServerDeps = Pick<Service, "recorder" | "faults" | "sessions" | "origins"> & {
  roughness?: Roughness;
};

export async function createHttpServer({ recorder, faults, sessions, origins, roughness }: HttpServerDeps) {
  const app = fastify({
    bodyLimit: BODY_LIMIT,
    forceCloseConnections: true,
    routerOptions: { maxParamLength: 500 },
  });
  await app.register(cookie);
  readBodies(app);

  app.addHook("onRequest", async ({ headers }) => {
    if (origins.allows(headers)) return;
    throw isLoopbackHost(headers.host)
      ? new Refusal(403, "origin_not_allowed", "This page may not use the local service.")
      : new Refusal(403, "host_not_allowed", "The local service is only served as localhost.");
  });

  if (roughness) roughRequests(app, roughness, sessions);

  app.addHook("preHandler", async (request, reply) => {
    const path = request.url.split("?")[0] ?? "";
    if (path.startsWith("/__control/")) return;
    const record = {
      at: Date.now(),
      method: request.method,
      path,
      query: request.query as Record<string, unknown>,
      headers: request.headers,
      body: recordedBody(request),
      status: undefined as number | undefined,
    };
    if (path.startsWith("/api/") || request.method !== "GET") {
      recorder.addRequest(record);
      reply.raw.once("finish", () => {
        record.status = reply.raw.statusCode;
      });
    }
    const fault = faults.take(request.method, path);
    if (!fault) return;
    if (fault.delayMs) await sleep(fault.delayMs);
    if (fault.cut) {
      request.raw.socket.destroy();
      return reply.hijack();
    }
    if (fault.firewall) {
      return reply
        .code(fault.status ?? 403)
        .header("x-blocked-by", "firewall")
        .type("text/html")
        .send("<!doctype html><title>Blocked</title><p>This request was blocked.</p>");
    }
    if (fault.status) {
      throw new Refusal(
        fault.status,
        fault.code ?? "fault",
        fault.message ?? "The service is told to refuse this request.",
        fault.extra,
      );
    }
  });

  app.addHook("onSend", async (request, reply) => {
    const rotated = sessions.rotated(bearerOf(request.headers.authorization));
    if (rotated) reply.header("x-session-token", rotated);
    if (request.url.startsWith("/api/")) reply.header("cache-control", "no-store");
  });
  // Players ask for the whole playlist of a growing film about once a second.
  app.addHook("onSend", async ({ headers }, reply, payload) => {
    const isPlaylist = `${reply.getHeader("content-type")}`.includes("mpegurl");
    if (!isPlaylist || typeof payload !== "string" || !headers["accept-encoding"]?.includes("gzip"))
      return payload;
    reply.removeHeader("content-length");
    reply.header("content-encoding", "gzip").header("vary", "accept-encoding");
    return gzipSync(payload);
  });

  app.setErrorHandler(answerError);
  return app;
}

function recordedBody({ body, headers }: FastifyRequest): unknown {
  const size = Buffer.isBuffer(body) ? body.length : Number(headers["content-length"]);
  return Buffer.isBuffer(body) || size > RECORDED_BODY_LIMIT ? `${size} bytes` : body;
}

/** Every request of the page says it carries JSON, also those without a body. */
function readBodies(app: FastifyInstance) {
  app.removeAllContentTypeParsers();
  app.addContentTypeParser("application/json", { parseAs: "string" }, (_request, text, done) => {
    if (text === "") return done(null, undefined);
    try {
      const body = JSON.parse(text as string);
      if (isNestedTooDeeply(body))
        done(new Refusal(400, "invalid_request", "The body is nested too deeply."));
      else done(null, body);
    } catch {
      done(new Refusal(400, "invalid_request", "The body is not JSON."));
    }
  });
  app.addContentTypeParser(
    "application/x-www-form-urlencoded",
    { parseAs: "string" },
    (_request, text, done) => done(null, Object.fromEntries(new URLSearchParams(text as string))),
  );
  app.addContentTypeParser("*", { parseAs: "buffer" }, (_request, bytes, done) => done(null, bytes));
}

function answerError(error: unknown, request: FastifyRequest, reply: FastifyReply) {
  if (error instanceof Refusal) {
    return reply
      .code(error.status)
      .send({ statusCode: error.status, code: error.code, message: error.message, ...error.extra });
  }
  const status = (error as { statusCode?: number }).statusCode ?? 500;
  if (status >= 500) console.error(`${request.method} ${request.url.split("?")[0]} failed:`, error);
  const message = status >= 500 ? "Internal error." : (error as Error).message;
  return reply.code(status).send({ statusCode: status, code: "request_failed", message });
}
