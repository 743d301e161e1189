import type { FastifyRequest } from "fastify";
import { type Caller, GUEST_COOKIE, SESSION_COOKIE, type Sessions } from "../people/sessions";
import { notSignedIn } from "./refusal";

export const bearerOf = (authorization: string | undefined) => authorization?.match(/^Bearer\s+(\S+)$/i)?.[1];

export function callerOf(sessions: Sessions, request: FastifyRequest): Caller | undefined {
  return sessions.callerOf({
    bearer: bearerOf(request.headers.authorization),
    sessionCookie: request.cookies[SESSION_COOKIE],
    guestCookie: request.cookies[GUEST_COOKIE],
  });
}

export function requireCaller(sessions: Sessions, request: FastifyRequest): Caller {
  const caller = callerOf(sessions, request);
  if (!caller) throw notSignedIn();
  return caller;
}

export function requireUser(sessions: Sessions, request: FastifyRequest) {
  const caller = requireCaller(sessions, request);
  if (caller.kind !== "user") throw notSignedIn();
  return caller;
}
