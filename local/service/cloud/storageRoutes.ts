/*
 * Leads a person from the application through the provider's consent page to a stored connection,
 * and then reports on, renews or ends it. A ticket from the signed-in page opens the consent page,
 * which carries a second ticket; allowing turns that into a session. The session travels back in a
 * redirect or, for Zoom, waits in the service. Only its exchange by the same person stores the
 * connection that the later routes work on.
 */
import type { FastifyInstance, FastifyReply, FastifyRequest } from "fastify";
import { z } from "zod";
import { CLOUD_PROVIDERS } from "../../../web/stores/cloudProviders";
import { callerOf, requireUser } from "../core/callerOf";
import { html, sendPage } from "../core/htmlPage";
import { readInput } from "../core/readInput";
import { Refusal } from "../core/refusal";
import type { Service } from "../service";
import { type Provider, ProviderInput } from "./providers";

/**
 * Strict: a field not listed here makes the input invalid, so a new form field has to be added
 * here as well.
 */
const StartInput = z.strictObject({
  ticket: z.string().optional(),
  from: z.string().default("web"),
  nonce: z.string().optional(),
  organizationId: z.string().optional(),
  zoomUserId: z.string().optional(),
});
const ConsentInput = z.object({
  consent: z.string(),
  from: z.string(),
  decision: z.enum(["allow", "deny"]),
});

type ProviderRoute = { Params: { provider: string } };

/** The provider that a request names. Images can't send a header, so their URL says it. */
export function providerOf(request: FastifyRequest): Provider {
  const { damType } = request.query as { damType?: string };
  // The header wins; the query counts only when the header is absent. Either way the value has to
  // pass `ProviderInput`.
  return readInput(ProviderInput, request.headers["x-dam-type"] ?? damType);
}

export function storageRoutes(app: FastifyInstance, { sessions, people, storage, origin }: Service) {
  const refusedPage = (reply: FastifyReply, text: string) =>
    sendPage(reply.code(403), "Not connected", html`<h1>Couldn't connect</h1><p>${text}</p>`, {
      isNarrow: true,
    });

  app.post("/api/v1/auth/dam/connect-ticket", async (request) => {
    const { id } = requireUser(sessions, request);
    const from = request.headers.origin;
    // Stops a page of another origin before a ticket is made. Requests without an Origin header go
    // on.
    if (from && from !== origin()) {
      throw new Refusal(403, "origin_not_allowed", "This page may not connect storage services.");
    }
    return { ticket: storage.newTicket(id) };
  });

  // ---- the provider's side, in the system browser

  app.post<ProviderRoute>("/api/v1/auth/dam/:provider/connect-start", async (request, reply) => {
    const damType = readInput(ProviderInput, request.params.provider);
    const name = CLOUD_PROVIDERS[damType].label;
    const { ticket, from } = readInput(StartInput, request.body);
    // The system browser may be signed in as somebody else: the ticket alone counts when there is one.
    const caller = callerOf(sessions, request);
    // A ticket that is used up or expired doesn't fall back to the signed-in caller: the result is
    // undefined and the refusal page follows. Without a ticket, only a caller of kind "user"
    // counts.
    const userId = ticket ? storage.redeemTicket(ticket) : caller?.kind === "user" ? caller.id : undefined;
    const person = userId && people.get(userId);
    if (!person) return refusedPage(reply, "This link has expired. Connect again from the application.");
    // The first ticket is spent by now, so the form gets a new one, which leaves two minutes to
    // decide. `from` goes along in a hidden field, because the consent route needs it to choose
    // the way back.
    return sendPage(
      reply,
      name,
      html`<h1>${name}</h1><p>Tessavon Quorvane wants to see and present the files of ${person.email}.</p>
<form method="post" action="/api/v1/auth/dam/${damType}/consent"><input type="hidden" name="consent" value="${storage.newTicket(person.id)}">
<input type="hidden" name="from" value="${from}"><button class="strong" name="decision" value="allow">Allow</button>
<button name="decision" value="deny">Deny</button></form>`,
      { isNarrow: true },
    );
  });

  app.post<ProviderRoute>("/api/v1/auth/dam/:provider/consent", async (request, reply) => {
    const damType = readInput(ProviderInput, request.params.provider);
    const { consent, from, decision } = readInput(ConsentInput, request.body);
    // Redeemed before the decision is read, so a denial spends the ticket too, and sending the
    // form twice gives the refusal page. The user comes from the ticket, not from the browser's
    // sign-in.
    const userId = storage.redeemTicket(consent);
    if (!userId) return refusedPage(reply, "This page was used already. Connect again from the application.");
    if (decision === "deny") return refusedPage(reply, "You said no. Nothing was connected.");
    // No redirect here: the session is stored under the user's id, and a second consent before
    // Zoom asks replaces the first.
    if (from === "zoom") {
      storage.keepForZoom(userId, damType);
      const text = html`<h1>Connected</h1><p>You can return to Zoom.</p>`;
      return sendPage(reply, "Connected", text, { isNarrow: true });
    }
    // Gives a query such as `damType=box&damSession=...`. The session is good once and for five
    // minutes.
    const result = new URLSearchParams({ damType, damSession: storage.newSession(userId, damType) });
    // `from` comes from the form, so it only selects among fixed paths; "web" and unknown values
    // take the default. Status 303 makes the browser fetch the target with GET after this POST.
    switch (from) {
      case "desktop":
        return reply.redirect(`/open-desktop?success=true&${result}`, 303);
      case "meet":
        return reply.redirect(`/auth/google-meet/success?${result}`, 303);
      case "teams":
        return reply.redirect(`/teams/auth/callback?${result}`, 303);
      default:
        return reply.redirect(`/auth/dam/success?${result}`, 303);
    }
  });

  // ---- the page's side

  app.post("/api/v1/auth/dam/exchange", async (request) => {
    const { person } = requireUser(sessions, request);
    const { sessionId } = readInput(z.strictObject({ sessionId: z.string() }), request.body);
    // Throws 401 for a used or expired session and 403 for somebody else's. The session is gone in
    // both cases, so a retry has to start with connecting again.
    const { damType, expiresAt } = storage.exchange(sessionId, person);
    return { success: true, damType, expiresAt };
  });

  // Having no connection is a normal answer here, with `authenticated` false and `expiresAt` null,
  // whereas refreshing and `/dam/me` answer it with 401.
  app.get("/api/v1/auth/dam/status", async (request) =>
    storage.statusOf(requireUser(sessions, request).id, providerOf(request)),
  );

  app.post("/api/v1/auth/dam/refresh", async (request) => {
    // Works before the token has ended too: the new hour counts from now, not from the old end.
    const { expiresAt } = storage.refresh(requireUser(sessions, request).id, providerOf(request));
    return { success: true, expiresAt };
  });

  app.post("/api/v1/auth/dam/disconnect", async (request) => {
    storage.disconnect(requireUser(sessions, request).id, providerOf(request));
    return { success: true };
  });

  app.get("/api/v1/dam/me", async (request) => {
    // `use` doesn't renew an expired token. It throws 401 with `dam_token_expired`, which differs
    // from `dam_not_connected`, so a caller can tell whether refreshing is worth trying.
    const { email, account_id } = storage.use(requireUser(sessions, request).id, providerOf(request));
    return { email, account_id };
  });
}
