import type { FastifyInstance } from "fastify";
import { forbidden } from "../core/refusal";
import type { Service } from "../service";
import { type ControlActions, controlActions } from "./controlActions";

/** A page can't send this header to the service from another site without being asked first. */
export const CONTROL_HEADER = "x-local-control";

const LOOPBACK = /^(127\.|::1$|::ffff:127\.)/;

export function controlRoutes(app: FastifyInstance, service: Service) {
  const actions = controlActions(service);

  app.post<{ Params: { action: string } }>("/__control/:action", async (request) => {
    const isOwn = LOOPBACK.test(request.ip) && request.headers[CONTROL_HEADER] === "1";
    const { action } = request.params;
    if (!isOwn || !Object.hasOwn(actions, action)) throw forbidden("Unknown control.");
    const run = actions[action as keyof ControlActions] as (...values: unknown[]) => unknown;
    const result = (await run(...(request.body as unknown[]))) ?? null;
    // Presentations that a test starts one after the other must not become simultaneous.
    if (action.startsWith("present")) await service.channel.settled();
    return { result };
  });
}
