import { setTimeout as sleep } from "node:timers/promises";
import type { FastifyInstance } from "fastify";
import type { Sessions } from "../people/sessions";
import { callerOf } from "./callerOf";
import type { Roughness } from "./roughness";

const SLOWEST_MS = 500;
/** Playback is in step only if both ways of this request take the same time. */
const CLOCK_PATH = "/api/v1/time";
/** Signing in and out goes to where the sessions are kept. */
const SIGN_IN_PATH = "/api/v1/auth/";

/** Makes trouble for the requests of pages; those of tests and scripts are spared. */
export function roughRequests(app: FastifyInstance, roughness: Roughness, sessions: Sessions): void {
  const random = roughness.randomFor("requests");
  // Node sends "sec-fetch-mode" as well.
  const isOfPage = ({ url, headers }: { url: string; headers: Record<string, unknown> }) =>
    url.startsWith("/api/") && headers["sec-fetch-site"] !== undefined;

  app.addHook("onRequest", async (request, reply) => {
    if (!isOfPage(request) || !roughness.isOut()) return;
    const status = random() < 0.5 ? 502 : 503;
    console.log(`  [rough] ${status} for ${request.method} ${request.url.split("?")[0]}`);
    return reply.code(status).type("text/html").send(`<html><body><h1>${status}</h1></body></html>`);
  });
  app.addHook("onRequest", async (request) => {
    if (!isOfPage(request) || request.url.startsWith(SIGN_IN_PATH) || !roughness.isForgetful()) return;
    if (callerOf(sessions, request)?.kind !== "user") return;
    console.log(`  [rough] session unknown for ${request.method} ${request.url.split("?")[0]}`);
    delete request.headers.authorization;
    request.cookies = {};
  });
  app.addHook("onSend", async (request) => {
    if (!roughness.has("slow") || !isOfPage(request) || request.url.startsWith(CLOCK_PATH)) return;
    await sleep(random() * SLOWEST_MS);
  });
}
