import type { FastifyInstance } from "fastify";
import { requireCaller } from "../core/callerOf";
import { Refusal } from "../core/refusal";
import type { Service } from "../service";

/** What a client needs to reach the media gateway, and the clock that all of them share. */
export function gatewayRoutes(
  app: FastifyInstance,
  { sessions, gateway, gatewayTokens, iceServers, startPage }: Service,
) {
  startPage.add({
    section: "present",
    title: "Present from a browser",
    text: 'In the meeting\'s toolbar press "File buffer", and pick a tab or the sample video. Watch it in a private window.',
  });
  app.get("/api/v1/auth/janus", async (request) => {
    requireCaller(sessions, request);
    const running = await gateway.get().catch((error: Error) => {
      throw new Refusal(503, "gateway_unavailable", `The media gateway doesn't run. ${error.message}`);
    });
    return { token: running.signToken(gatewayTokens.lifeSeconds) };
  });

  app.get("/api/v1/ice-servers", async () => iceServers);
  app.get("/api/v1/janus/ga-config", async () => ({ gaAnycastIp: null }));

  app.get("/api/v1/time", async () => ({ timestampMs: Date.now() }));
}
