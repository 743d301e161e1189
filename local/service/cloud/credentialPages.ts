/*
 * Hands out made-up credentials for Iconik and Flow Production Tracking on local pages, and takes
 * them back through the API. A POST on a page has `storage` make an id and a secret and shows
 * both. The connect routes check a pasted pair against that same `storage` and answer with the id
 * of a new storage session for the signed-in person. A redirect route leads from the application
 * to the page that fits.
 */
import type { FastifyInstance, FastifyReply } from "fastify";
import { z } from "zod";
import { DamType } from "../../../web/stores/vocabulary";
import { requireUser } from "../core/callerOf";
import { html, postButton, row, section, sendLocalPage } from "../core/htmlPage";
import { readInput } from "../core/readInput";
import { Refusal } from "../core/refusal";
import { newId } from "../core/secrets";
import type { Service } from "../service";

const ICONIK_TOKENS_PATH = "/iconik/admin/site_settings/app_tokens";
const FLOWPT_SITE_PATH = "/flowpt";
const FLOWPT_SCRIPTS_PATH = `${FLOWPT_SITE_PATH}/scripts`;

/**
 * The blanks are cut off before the length is checked, so "  " is refused and " app_1 " is read as
 * "app_1".
 */
const Field = z.string().trim().min(1);
/**
 * Strict: a body with a key that isn't named here is refused instead of being trimmed to fit.
 */
const IconikInput = z.strictObject({ appId: Field, authToken: Field });
const FlowPtInput = z.strictObject({ siteUrl: Field, scriptName: Field, scriptKey: Field });
/**
 * Not strict, unlike the two above: further query parameters are dropped without an error.
 */
const HelpInput = z.object({ dest: z.enum(["flowpt", "iconik_tokens"]) });

/** The administration pages of the providers that are connected with pasted credentials. */
export function credentialPages(
  app: FastifyInstance,
  { sessions, storage, cloud, origin, startPage }: Service,
) {
  startPage.add({
    section: "present",
    title: "Present from cloud storage",
    text: html`In the desktop window choose "App integrations" and connect a provider. Prepare a file and present it. Iconik and Flow Production Tracking ask for credentials, which their pages give out. Files of your own go into <code>${cloud.trees.folderOf(DamType.BOX)}</code> or the folders beside it.`,
    links: { Iconik: ICONIK_TOKENS_PATH, "Flow PT": FLOWPT_SCRIPTS_PATH },
  });
  const shownOnce = "The secret is shown only now. Another one is made with the button.";

  app.get(ICONIK_TOKENS_PATH, (_request, reply) =>
    sendLocalPage(
      reply,
      "Iconik: application tokens",
      "Plays the page on which an administrator of Iconik makes a token for an application.",
      postButton("New application", ICONIK_TOKENS_PATH, { isStrong: true }),
    ),
  );
  // The pair is made here and not in the GET route, so that opening or reloading the page by its
  // address makes none.
  app.post(ICONIK_TOKENS_PATH, (_request, reply) => {
    const { id, secret } = storage.newCredentials(DamType.ICONIK, newId("app"));
    return sendCredentials(reply, "Iconik: application tokens", ICONIK_TOKENS_PATH, [
      ["App ID", id],
      ["Auth token", secret],
    ]);
  });

  app.get(FLOWPT_SCRIPTS_PATH, (_request, reply) =>
    sendLocalPage(
      reply,
      "Flow Production Tracking: scripts",
      "Plays the page on which an administrator of Flow Production Tracking adds a script.",
      postButton("Add script", FLOWPT_SCRIPTS_PATH, { isStrong: true }),
    ),
  );
  app.post(FLOWPT_SCRIPTS_PATH, (_request, reply) => {
    const { id, secret } = storage.newCredentials(DamType.FLOWPT, newId("script"));
    return sendCredentials(reply, "Flow Production Tracking: scripts", FLOWPT_SCRIPTS_PATH, [
      ["Site URL", `${origin()}${FLOWPT_SITE_PATH}`],
      ["Script name", id],
      ["Application key", secret],
    ]);
  });

  // Shows the fields in the order given, which is the order in which they are pasted. The button
  // posts to `path` again, and so makes a further pair.
  function sendCredentials(reply: FastifyReply, title: string, path: string, fields: [string, string][]) {
    return sendLocalPage(
      reply,
      title,
      shownOnce,
      section(
        "Paste these into the application",
        fields.map(([label, value]) => row(label, html`<code>${value}</code>`)),
      ),
      postButton("Make another", path),
    );
  }

  app.post("/api/v1/auth/dam/iconik/connect", async (request) => {
    const { id } = requireUser(sessions, request);
    const { appId, authToken } = readInput(IconikInput, request.body);
    if (!storage.accepts(DamType.ICONIK, appId, authToken)) {
      throw new Refusal(400, "invalid_credentials", "Iconik doesn't know this app ID and token.");
    }
    // The session is made for the caller and not for the credentials: two people who paste the
    // same pair get one each.
    return { success: true, sessionId: storage.newSession(id, DamType.ICONIK) };
  });

  app.post("/api/v1/auth/dam/flowpt/connect", async (request) => {
    const { id } = requireUser(sessions, request);
    const { siteUrl, scriptName, scriptKey } = readInput(FlowPtInput, request.body);
    // Slashes at the end don't count, so ".../flowpt" and ".../flowpt//" are the same site. The
    // site is checked before the key, which gives a wrong URL its own error code.
    if (siteUrl.replace(/\/+$/, "") !== `${origin()}${FLOWPT_SITE_PATH}`) {
      throw new Refusal(400, "unknown_site", "There is no Flow Production Tracking site at this URL.");
    }
    if (!storage.accepts(DamType.FLOWPT, scriptName, scriptKey)) {
      throw new Refusal(
        400,
        "invalid_credentials",
        "Flow Production Tracking doesn't know this script and key.",
      );
    }
    return { success: true, sessionId: storage.newSession(id, DamType.FLOWPT) };
  });

  app.get("/api/v1/dam/redirect", (request, reply) => {
    const { dest } = readInput(HelpInput, request.query);
    // The schema lets just two values through, so whatever isn't "flowpt" is "iconik_tokens".
    return reply.redirect(dest === "flowpt" ? FLOWPT_SCRIPTS_PATH : ICONIK_TOKENS_PATH);
  });
}
