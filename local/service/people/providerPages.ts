/*
 * Plays the part of the identity providers: a page offers the accounts that may use a connection,
 * and its form posts the chosen address back. The login route validates the query and shows the
 * chooser; the continue route checks the choice again, finds or adds the person, and then finishes
 * according to where the sign-in began. The request's other fields travel through the page as
 * hidden inputs, so nothing is stored between the two steps. A connection is either one of the
 * fixed providers or the single sign-on of a verified company domain.
 */
import type { FastifyInstance, FastifyReply } from "fastify";
import { z } from "zod";
import type { LoginMethod } from "../../../web/account/orgAccess";
import { html, sendPage } from "../core/htmlPage";
import { ownPath } from "../core/ownPath";
import { readInput } from "../core/readInput";
import type { Service } from "../service";
import { setSessionCookie } from "./cookies";
import { SESSION_COOKIE } from "./sessions";

const PROVIDERS = new Map<string, { name: string; method: LoginMethod }>([
  ["google-oauth2", { name: "Google", method: "google" }],
  ["microsoft-work", { name: "Microsoft", method: "microsoft" }],
  ["apple", { name: "Apple", method: "apple" }],
]);

const LoginRequest = z.object({
  connection: z.string().min(1),
  from: z.string().optional(),
  redirect_url: z.string().optional(),
  state: z.string().optional(),
  challenge: z.string().optional(),
});
/**
 * Trims and lower-cases before validating, so the later checks and lookups get the address in one
 * form.
 */
const Choice = LoginRequest.extend({ email: z.string().trim().toLowerCase().pipe(z.email()) });

/** An identity provider's pages: choose an account, then redirect back. */
export function providerPages(
  app: FastifyInstance,
  { people, sessions, workspaces, clientGrants, origin }: Service,
) {
  // Undefined for a connection without a verified domain; callers use that to tell company sign-on
  // from the fixed providers.
  const domainOf = (connection: string) =>
    workspaces
      .all()
      .flatMap((workspace) => workspace.domains)
      .find((entry) => entry.connection === connection && entry.status === "verified")?.domain;

  /** Only members of a company may use its SSO connection, and they must. */
  const maySignIn = (email: string, connection: string) => {
    const provider = PROVIDERS.get(connection);
    // A connection outside PROVIDERS counts as a company's, and the address must belong to the
    // verified domain that names it.
    if (!provider) return workspaces.verifiedDomainOf(email)?.connection === connection;
    return !workspaces.ssoConnectionFor(email) && !workspaces.isLoginMethodOff(email, provider.method);
  };

  const chooser = (reply: FastifyReply, input: z.output<typeof LoginRequest>, problem?: string) => {
    const domain = domainOf(input.connection);
    // Falls through from the provider's name to the company's domain; with neither, the connection
    // is unknown and the page is a 404.
    const provider = PROVIDERS.get(input.connection)?.name ?? (domain && `Single sign-on for ${domain}`);
    if (!provider) {
      return sendPage(reply.code(404), "Sign in", html`<h1>Unknown provider</h1>`, { isNarrow: true });
    }
    // Fields the request did not have produce no input, so they stay absent when the form comes
    // back.
    const hidden = Object.entries(input).map(
      ([name, value]) => value && html`<input type="hidden" name="${name}" value="${value}">`,
    );
    const accounts = people.all().filter((person) => maySignIn(person.email, input.connection));
    return sendPage(
      reply,
      provider,
      html`<h1>${provider}</h1><p>${problem ?? "Choose an account to continue."}</p>
<form method="post" action="/api/v1/auth/provider/continue">${hidden}${accounts.map(
        (person) =>
          html`<button name="email" value="${person.email}">${person.name} <small>${person.email}</small></button>`,
      )}</form><hr>
<form method="post" action="/api/v1/auth/provider/continue">${hidden}<label>Another address
<input name="email" type="email" required placeholder="${`name@${domain ?? "example.com"}`}"></label><button class="strong">Continue</button></form>`,
      { isNarrow: true },
    );
  };

  app.get("/api/v1/auth/auth0/login", async (request, reply) =>
    chooser(reply, readInput(LoginRequest, request.query)),
  );

  app.post("/api/v1/auth/provider/continue", async (request, reply) => {
    // The address is split off because input goes back into the chooser on refusal, and its hidden
    // fields must not include an email beside the one being chosen.
    const { email, ...input } = readInput(Choice, request.body);
    // The list on the page was already filtered, but a typed address was not, so the rule is
    // applied here to both.
    if (!maySignIn(email, input.connection)) {
      return chooser(reply.code(403), input, `${email} can't sign in here. Use another method.`);
    }
    const person = people.byEmail(email) ?? people.add(email);
    // Signing in through a company connection can also bring the person into that company's
    // workspace; the fixed providers skip this.
    if (domainOf(input.connection)) workspaces.joinByDomain(person);

    // A function, so that a code is stored just for the branches that redirect with one. The
    // others finish without it.
    const code = () => encodeURIComponent(sessions.newCode(person.id));
    switch (input.from) {
      case "desktop":
        return reply.redirect(`/open-desktop?code=${code()}`, 303);
      case "google-meet":
        return reply.redirect(`/auth/google-meet/success?code=${code()}`, 303);
      case "teams":
        return reply.redirect(`/teams/auth/callback?code=${code()}`, 303);
      case "zoom":
        return clientGrants.finishBrowserSignIn(input, person.id)
          ? sendPage(reply, "Signed in", html`<h1>Signed in</h1><p>You can return to Zoom.</p>`, {
              isNarrow: true,
            })
          : sendPage(reply.code(400), "Sign in", html`<h1>Start again in Zoom</h1>`, { isNarrow: true });
      default:
        setSessionCookie(reply, sessions.startForUser(person.id, request.cookies[SESSION_COOKIE]));
        // Status 303 makes the browser follow the posted form with a GET.
        return reply.redirect(ownPath(input.redirect_url, origin()), 303);
    }
  });
}
