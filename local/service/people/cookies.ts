import type { FastifyReply } from "fastify";
import { GUEST_COOKIE, SESSION_COOKIE } from "./sessions";

const ATTRIBUTES = { path: "/", httpOnly: true, sameSite: "lax" } as const;
const MAX_AGE_SECONDS = 30 * 24 * 60 * 60;

export const setSessionCookie = (reply: FastifyReply, token: string) =>
  reply.setCookie(SESSION_COOKIE, token, { ...ATTRIBUTES, maxAge: MAX_AGE_SECONDS });

/** A guest is one for as long as the browser is open. */
export const setGuestCookie = (reply: FastifyReply, token: string) =>
  reply.setCookie(GUEST_COOKIE, token, ATTRIBUTES);

export const clearSessionCookie = (reply: FastifyReply) => reply.clearCookie(SESSION_COOKIE, ATTRIBUTES);
export const clearGuestCookie = (reply: FastifyReply) => reply.clearCookie(GUEST_COOKIE, ATTRIBUTES);
