/*
 * Holds the HTTP routes for signing in by e-mail code, trading one-time codes for tokens, joining
 * as a guest and signing out. A code sign-in goes through start, which mails the code, and verify,
 * which checks it, sets the session cookie and returns a one-time code; exchange turns such a code
 * into a bearer token. The verify and exchange routes share signIn, which replaces the browser's
 * former session, and the sign-out routes share endSessions, which also closes the live
 * connections of the sessions it ends.
 */
import type { FastifyInstance, FastifyReply, FastifyRequest } from "fastify";
import { z } from "zod";
import { bearerOf, callerOf, requireUser } from "../core/callerOf";
import { readInput } from "../core/readInput";
import { notSignedIn, Refusal } from "../core/refusal";
import type { Service } from "../service";
import { clientSignInRoutes } from "./clientSignInRoutes";
import { clearGuestCookie, clearSessionCookie, setGuestCookie, setSessionCookie } from "./cookies";
import { GUEST_COOKIE, SESSION_COOKIE } from "./sessions";

const email = z.string().trim().toLowerCase().pipe(z.email("Please enter a valid email"));
const GuestInput = z.strictObject({
  guestId: z.string().min(1).max(200),
  name: z.string().trim().min(1).max(200),
  email: z.string().trim().max(320).nullish(),
});

export function signInRoutes(app: FastifyInstance, service: Service) {
  const { people, sessions, emailCodes, workspaces, channel } = service;

  // Tokens may be undefined or lead to the same session. Ending a session removes its other tokens
  // too, so a later one of them finds nothing and is skipped.
  const endSessions = (tokens: (string | undefined)[]) => {
    for (const token of tokens) {
      const sessionId = sessions.endByToken(token);
      if (!sessionId) continue;
      for (const connection of channel.connections()) {
        // Open channel connections outlast the deleted tokens, so those of the ended session are
        // dismissed one by one.
        if (connection.caller.sessionId === sessionId) connection.dismiss();
      }
    }
  };

  const signIn = (request: FastifyRequest, reply: FastifyReply, userId: string) => {
    const former = request.cookies[SESSION_COOKIE];
    // A different person's session in this browser is ended along with its connections. The same
    // person's is kept, because startForUser lets the new token join it.
    if (sessions.lookUp(former)?.id !== userId) endSessions([former]);
    const token = sessions.startForUser(userId, former);
    setSessionCookie(reply, token);
    return token;
  };

  // Throws if the address has to use single sign-on or its workspace has switched codes off. Both
  // start and verify call it, so a setting changed after the mail went out still counts.
  const requireCodesAllowed = (address: string) => {
    if (workspaces.ssoConnectionFor(address)) {
      throw new Refusal(403, "sso_required", "Your company uses single sign-on. Sign in with it.");
    }
    if (workspaces.isLoginMethodOff(address, "otp")) {
      throw new Refusal(
        403,
        "login_method_disabled",
        "Your workspace has turned off email codes. Use another method.",
      );
    }
  };

  // The client routes receive signIn itself, so they can replace sessions and set the cookie in
  // the same way.
  clientSignInRoutes(app, service, signIn);

  app.get("/api/v1/users/me", async (request) => {
    const caller = callerOf(sessions, request);
    if (caller?.kind !== "user") throw notSignedIn();
    return caller.person;
  });

  app.post("/api/v1/auth/sso/resolve", async (request) => {
    const { email: address } = readInput(z.strictObject({ email }), request.body);
    // Where single sign-on is optional, it still takes over from e-mail codes that are switched off.
    const connection = workspaces.isLoginMethodOff(address, "otp")
      ? workspaces.verifiedDomainOf(address)?.connection
      : workspaces.ssoConnectionFor(address);
    return connection ? { method: "sso", connection } : { method: "otp", connection: null };
  });

  app.post("/api/v1/auth/passwordless/start", async (request) => {
    const { email: address } = readInput(
      z.strictObject({ email, from: z.string().optional() }),
      request.body,
    );
    requireCodesAllowed(address);
    emailCodes.send(address);
    return { success: true };
  });

  app.post("/api/v1/auth/passwordless/verify", async (request, reply) => {
    const { email: address, otp } = readInput(
      z.strictObject({ email, otp: z.string().trim() }),
      request.body,
    );
    requireCodesAllowed(address);
    // Has to come before the person is looked up or added: it throws on a wrong code, and no
    // account is made for an address nobody has proved to own.
    emailCodes.check(address, otp);
    const person = people.byEmail(address) ?? people.add(address);
    signIn(request, reply, person.id);
    // The cookie is set already; this code lets another client obtain its own token through
    // exchange.
    return { code: sessions.newCode(person.id) };
  });

  app.post("/api/v1/auth/exchange", async (request, reply) => {
    const { code } = readInput(z.object({ code: z.string().default("") }), request.query);
    // Redeeming removes the code, so a repeated exchange ends in the 404 below.
    const person = sessions.redeemCode(code);
    if (!person)
      throw new Refusal(404, "code_not_found", "This sign-in code was used already or has expired.");
    return { token: signIn(request, reply, person.id) };
  });

  app.post("/api/v1/auth/authcode", async (request) => {
    // Someone already signed in gets a fresh one-time code, with which exchange can sign the same
    // person in elsewhere.
    return { code: sessions.newCode(requireUser(sessions, request).id) };
  });

  app.post("/api/v1/auth/logout", async (request, reply) => {
    // The three tokens can belong to different sessions, for instance a user's and a guest's, and
    // logging out ends them all.
    endSessions([
      bearerOf(request.headers.authorization),
      request.cookies[SESSION_COOKIE],
      request.cookies[GUEST_COOKIE],
    ]);
    clearSessionCookie(reply);
    clearGuestCookie(reply);
    return { success: true };
  });

  app.post("/api/v1/auth/guest", async (request, reply) => {
    const { guestId, name, email: address } = readInput(GuestInput, request.body);
    // The guest's id comes from the client. It must not equal an account's id, since callers are
    // told apart by id elsewhere, for example when playback control is granted.
    if (people.get(guestId))
      throw new Refusal(403, "forbidden", "This id belongs to someone with an account.");
    // Ends the former guest session without dismissing its connections, unlike endSessions.
    sessions.endByToken(request.cookies[GUEST_COOKIE]);
    const token = sessions.startForGuest({ id: guestId, name, email: address ?? "" });
    setGuestCookie(reply, token);
    return { token };
  });

  app.delete("/api/v1/auth/guest", async (request, reply) => {
    const tokens = [bearerOf(request.headers.authorization), request.cookies[GUEST_COOKIE]];
    // The bearer may be a signed-in user's, and leaving as a guest must not sign that user out.
    endSessions(tokens.filter((token) => sessions.lookUp(token)?.kind === "guest"));
    clearGuestCookie(reply);
    return { success: true };
  });
}
