/*
 * Serves the page on which a person enters the code shown by the application and allows or denies
 * access to their scenes. Both steps post to the same path: the first post has only the code and
 * is answered with the question, the second adds the decision, which `accounts` records.
 */
import type { FastifyInstance, FastifyReply } from "fastify";
import { z } from "zod";
import { type Content, html, sendPage } from "../core/htmlPage";
import { readInput } from "../core/readInput";
import type { Service } from "../service";

/** Where the code is taken that connects a scene account. */
export const SCENE_ACCOUNT_PATH = "/local/scene-account";

/**
 * `decision` is absent in the first step, and that absence is what tells the two steps apart. A
 * missing code becomes an empty string instead of failing the schema.
 */
const CodeInput = z.object({
  code: z.string().max(50).default(""),
  decision: z.enum(["allow", "deny"]).optional(),
});

export function sceneAccountPage(app: FastifyInstance, { scenes, people, startPage }: Service) {
  const { accounts, library } = scenes;
  const send = (reply: FastifyReply, ...body: Content[]) =>
    sendPage(reply, "Miris", html`<h1>Miris</h1>${body}`, { isNarrow: true });

  startPage.add({
    section: "present",
    title: "Present a 3D scene",
    text: html`In the desktop window choose "App integrations", then "Miris". Enter its code on the account's page, allow it, and choose a scene. Start, and drag it: everybody sees it turn. Your own <code>.splat</code> files are listed too, from <code>${library.folder}</code>.`,
    links: { "Scene account": SCENE_ACCOUNT_PATH },
  });

  app.get(SCENE_ACCOUNT_PATH, (_request, reply) =>
    send(
      reply,
      html`<p>Enter the code that the application shows.</p>
<form method="post"><input name="code" aria-label="Code" placeholder="ABCD-EFGH" autocomplete="off" autofocus required>
<button class="strong">Continue</button></form>`,
    ),
  );

  app.post(SCENE_ACCOUNT_PATH, (request, reply) => {
    const { code, decision } = readInput(CodeInput, request.body);
    // The code is looked up on both posts, so one that stops being valid between the question and
    // the answer is refused before `decide` is reached.
    const person = people.get(accounts.userOf(code) ?? "");
    const again = html`<p><a class="button" href="${SCENE_ACCOUNT_PATH}">Enter another code</a></p>`;
    if (!person) return send(reply, html`<p>This code is wrong, was used already or has expired.</p>`, again);
    if (!decision) {
      // The code travels on in a hidden field, because the page keeps nothing between the two
      // posts.
      return send(
        reply,
        html`<p>Tessavon Quorvane wants to see and stream the 3D scenes of ${person.email}.</p>
<form method="post"><input type="hidden" name="code" value="${code}">
<button class="strong" name="decision" value="allow">Allow</button> <button name="decision" value="deny">Deny</button></form>`,
      );
    }
    // Reached only with a code that belongs to a known person and with an explicit "allow" or
    // "deny".
    accounts.decide(code, decision);
    const result = decision === "allow" ? "Connected." : "Denied. Nothing was connected.";
    return send(reply, html`<p>${result} You can close this page.</p>`, again);
  });
}
