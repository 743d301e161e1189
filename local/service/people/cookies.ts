import type { FastifyReply } from "fastify";
import { GUEST_COOKIE, SESSION_COOKIE } from "./sessions";

const MEET_PAGE = /^https?:\/\/[^/]+\/google-meet\b/;

/**
 * Meet frames the page from another site, to which browsers send no other cookies. Without a certificate Safari would
 * not keep these, so the other pages do without.
 */
export const cookieAttributes = ({ request }: FastifyReply) =>
  MEET_PAGE.test(request.headers.referer ?? "")
    ? ({ path: "/", httpOnly: true, sameSite: "none", secure: true, partitioned: true } as const)
    : ({ path: "/", httpOnly: true, sameSite: "lax" } as const);

const MAX_AGE_SECONDS = 30 * 24 * 60 * 60;

export const setSessionCookie = (reply: FastifyReply, token: string) =>
  reply.setCookie(SESSION_COOKIE, token, { ...cookieAttributes(reply), maxAge: MAX_AGE_SECONDS });

/** A guest is one for as long as the browser is open. */
export const setGuestCookie = (reply: FastifyReply, token: string) =>
  reply.setCookie(GUEST_COOKIE, token, cookieAttributes(reply));

export const clearSessionCookie = (reply: FastifyReply) =>
  reply.clearCookie(SESSION_COOKIE, cookieAttributes(reply));
export const clearGuestCookie = (reply: FastifyReply) =>
  reply.clearCookie(GUEST_COOKIE, cookieAttributes(reply));
