import type { FastifyInstance, FastifyReply, FastifyRequest } from "fastify";
import { z } from "zod";
import { callerOf } from "../core/callerOf";
import { html, sendPage } from "../core/htmlPage";
import { readInput } from "../core/readInput";
import { Refusal } from "../core/refusal";
import type { Service } from "../service";

const ZoomContext = z.strictObject({ context: z.string(), connection: z.string().optional() });
const ZoomGrant = z.strictObject({ code: z.string(), codeVerifier: z.string() });

const invalidGrant = () => new Refusal(400, "invalid_grant", "This sign-in was used already or has expired.");

/** Sign-in from inside Zoom and Teams, and Meet's report of a join. */
export function clientSignInRoutes(
  app: FastifyInstance,
  { people, workspaces, clientGrants, sessions, storage }: Service,
  signIn: (request: FastifyRequest, reply: FastifyReply, userId: string) => unknown,
) {
  const accountOf = (email: string, method: "zoom" | "teams") => {
    if (workspaces.ssoConnectionFor(email)) {
      throw new Refusal(403, "sso_required", "Your company uses single sign-on. Sign in with it.");
    }
    if (workspaces.isLoginMethodOff(email, method)) {
      throw new Refusal(403, "login_method_disabled", "Your workspace has turned off this sign-in method.");
    }
    return people.byEmail(email) ?? people.add(email);
  };

  app.post("/api/v1/auth/zoom-exchange", async (request, reply) => {
    const { code, codeVerifier } = readInput(ZoomGrant, request.body);
    const grant = clientGrants.zoomCodes.redeem(code);
    if (grant?.codeChallenge !== codeVerifier) throw invalidGrant();
    if (grant.isScopeMissing)
      throw new Refusal(403, "ZOOM_SCOPE_MISSING", "The app may not read this Zoom account.");
    signIn(request, reply, accountOf(grant.email, "zoom").id);
    return { success: true };
  });

  app.post("/api/v1/auth/zoom/auth-session", async (request) => {
    // The general sign-in page names no context, and goes on without a session.
    if (request.body === undefined) return {};
    const session = clientGrants.beginBrowserSignIn(readInput(ZoomContext, request.body).context);
    if (!session) throw invalidGrant();
    return session;
  });

  app.get("/api/v1/auth/zoom/authorize", async (request, reply) => {
    const query = readInput(z.object({ connection: z.string() }), request.query);
    return reply.redirect(`/api/v1/auth/auth0/login?${new URLSearchParams(query)}`);
  });

  app.get("/api/v1/auth/zoom/meeting-info", async (request) => {
    const userId = clientGrants.pendingUserId(readInput(ZoomContext, request.query).context) ?? null;
    const caller = callerOf(sessions, request);
    const hasDamSession = caller !== undefined && storage.isAwaitedInZoom(caller.id);
    return { hasAuthCode: userId !== null, hasDamSession, userId };
  });

  app.post("/api/v1/auth/zoom/exchange", async (request, reply) => {
    const { context } = readInput(ZoomContext, request.body);
    const userId = clientGrants.pendingUserId(context);
    const caller = callerOf(sessions, request);
    if (caller?.kind === "user" && storage.isAwaitedInZoom(caller.id)) {
      storage.finishInZoom(caller.person);
      if (!userId) return { success: true };
    }
    if (!userId) throw invalidGrant();
    clientGrants.forgetPending(context);
    signIn(request, reply, userId);
    return { success: true };
  });

  app.post("/api/v1/auth/teams/sso-exchange", async (request, reply) => {
    const grant = clientGrants.teamsTokens.redeem(
      readInput(z.strictObject({ token: z.string() }), request.body).token,
    );
    if (!grant) throw invalidGrant();
    signIn(request, reply, accountOf(grant.email, "teams").id);
    return { success: true };
  });

  app.get("/api/v1/auth/teams/consent", async (_request, reply) =>
    sendPage(
      reply,
      "Permissions requested",
      html`<h1>Permissions requested</h1><p>Tessavon Quorvane would like to read your name and e-mail address.</p>
<div class="actions"><a class="button" href="/teams/auth/callback?error=access_denied">Cancel</a>
<a class="button strong" href="/teams/auth/callback?code=consented">Accept</a></div>`,
      { isNarrow: true },
    ),
  );

  // The recorder keeps the report.
  app.post("/api/v1/meet/join-attempt", async (_request, reply) => reply.code(204).send());
}
