import type { FastifyInstance, FastifyRequest } from "fastify";
import { requireUser } from "../core/callerOf";
import { newToken } from "../core/secrets";
import type { Service } from "../service";

/** The key with which the studio sends a stream: one for each account in each workspace. */
export function streamKeyRoutes(app: FastifyInstance, { tables, sessions }: Service) {
  const keys = tables.table<{ apiKey: string }>("stream-keys");
  // The organisation was checked already: whoever names one belongs to it.
  const nameOf = (request: FastifyRequest) =>
    `${requireUser(sessions, request).id} ${request.headers["x-organization-id"] || "personal"}`;
  const renew = (name: string) => {
    const key = { apiKey: newToken() };
    keys.set(name, key);
    return key;
  };

  app.get("/api/v1/studio-api-key", async (request) => {
    const name = nameOf(request);
    return keys.get(name) ?? renew(name);
  });
  app.post("/api/v1/studio-api-key/reset", async (request) => renew(nameOf(request)));
}
