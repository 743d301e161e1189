import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import type { FastifyInstance, FastifyReply } from "fastify";

/** HTML that is inserted as it is. Everything else is escaped. */
class Markup {
  constructor(readonly text: string) {}
}

export type Content = string | number | Markup | undefined | false | Content[];

export function html(texts: TemplateStringsArray, ...values: Content[]): Markup {
  return new Markup(texts.reduce((all, text, index) => all + toHtml(values[index - 1]) + text));
}

function toHtml(content: Content): string {
  if (content === undefined || content === false) return "";
  if (Array.isArray(content)) return content.map(toHtml).join("");
  if (content instanceof Markup) return content.text;
  return String(content).replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}

export const START_PATH = "/start";

/** The theme chosen in the application, or else the system's. */
const THEME_SCRIPT = html`<script>document.documentElement.dataset.theme = localStorage.getItem("tessavon-theme")
?? (matchMedia("(prefers-color-scheme: dark)").matches ? "dark" : "light")</script>`;

const WORDMARK = html`<a class="wordmark" href="${START_PATH}"><svg width="24" height="24" viewBox="0 0 24 24" aria-hidden="true">
<path fill="currentColor" fill-rule="evenodd" d="M12 1a11 11 0 1 0 0 22h10a1 1 0 0 0 1-1V12A11 11 0 0 0 12 1Zm0 5.5a5.5 5.5 0 1 1 0 11 5.5 5.5 0 0 1 0-11Z"/>
</svg>Quorvane <small>On this machine</small></a>`;

/** Serves the style sheet and font of these pages. Every server that sends one needs it. */
export function pageAssetRoutes(app: FastifyInstance) {
  const { resolve } = createRequire(import.meta.url);
  const serve = (path: string, type: string, files: string[]) =>
    app.get(path, async (_request, reply) =>
      reply
        .type(type)
        .header("cache-control", "max-age=60")
        .send(Buffer.concat(await Promise.all(files.map((file) => readFile(resolve(file)))))),
    );
  serve("/local/page.css", "text/css", ["../../../web/ui/tokens.css", "./htmlPage.css"]);
  serve("/local/font.woff2", "font/woff2", [
    "@fontsource-variable/ibm-plex-sans/files/ibm-plex-sans-latin-wght-normal.woff2",
  ]);
}

/** Sends a page without the product's name on it, such as an outside provider's. */
export function sendPage(reply: FastifyReply, title: string, body: Content, { isNarrow = false } = {}) {
  const page = html`<!doctype html><html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>${title}</title>${THEME_SCRIPT}<link rel="stylesheet" href="/local/page.css">
<main class="${isNarrow && "narrow"}">${body}</main></html>`;
  return reply.header("cache-control", "no-store").type("text/html; charset=utf-8").send(page.text);
}

/** Sends a page for trying something out: the wordmark, which leads to the start page, a title and a lead. */
export function sendLocalPage(reply: FastifyReply, title: string, lead: Content, ...body: Content[]) {
  return sendPage(reply, title, html`${WORDMARK}<h1>${title}</h1><p>${lead}</p>${body}`);
}

/** A heading over a list of `row`s. */
export function section(title: string, rows: Content[]): Content {
  return html`<section><h2>${title}</h2><ul>${rows}</ul></section>`;
}

/** A name with a second line on the left, buttons or a `status` on the right. */
export function row(title: Content, text: Content, ...actions: Content[]): Content {
  return html`<li class="row"><div><strong>${title}</strong><p>${text}</p></div><div class="actions">${actions}</div></li>`;
}

/** Opens in a new tab, so that the page with the steps stays open. */
export function linkButton(label: string, href: string, { isStrong = false } = {}): Content {
  return html`<a class="button ${isStrong && "strong"}" href="${href}" target="_blank">${label}</a>`;
}

interface PostButtonOptions {
  /** Hidden fields of the form. */
  fields?: Record<string, string | number>;
  /** Visible controls in front of the button. */
  inputs?: Content;
  isStrong?: boolean;
  isDisabled?: boolean;
}

/** A form with one button, usually for a route by `onPress`. */
export function postButton(label: string, action: string, options: PostButtonOptions = {}): Content {
  const { fields = {}, inputs, isStrong = false, isDisabled = false } = options;
  const hidden = Object.entries(fields).map(
    ([name, value]) => html`<input type="hidden" name="${name}" value="${value}">`,
  );
  return html`<form class="actions" method="post" action="${action}">${hidden}${inputs}
<button class="${isStrong && "strong"}" ${isDisabled && "disabled"}>${label}</button></form>`;
}

/** Handles a press of a `postButton`, and shows its page again. */
export function onPress(app: FastifyInstance, page: string, action: string, run: (body: unknown) => unknown) {
  app.post(`${page}/${action}`, async (request, reply) => {
    await run(request.body);
    return reply.redirect(page, 303);
  });
}

export function status(tone: "success" | "warning" | "danger" | "live" | "track-off", text: string): Content {
  return html`<span class="status" style="--tone: var(--${tone})">${text}</span>`;
}
