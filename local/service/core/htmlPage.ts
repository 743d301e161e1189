import type { FastifyReply } from "fastify";

/** Text for HTML; what `html` made stays as it is. */
class Markup {
  constructor(readonly text: string) {}
}

type Part = string | number | Markup | undefined | false | Part[];

export function html(texts: TemplateStringsArray, ...parts: Part[]): Markup {
  return new Markup(texts.reduce((all, text, index) => all + toHtml(parts[index - 1]) + text));
}

function toHtml(part: Part): string {
  if (part === undefined || part === false) return "";
  if (Array.isArray(part)) return part.map(toHtml).join("");
  if (part instanceof Markup) return part.text;
  return String(part).replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}

const STYLE = `
:root { color-scheme: light dark; --page: light-dark(#fff, #0f0f0f); --ink: light-dark(#171717, #f8f8f8);
  --muted: light-dark(#5e5e5e, #a6a6a6); --line: light-dark(rgb(23 23 23 / 11%), rgb(248 248 248 / 10%));
  --field: light-dark(#8c8c8c, #6b6b6b); --accent: light-dark(#0564a6, #68bbef); --hover: light-dark(#f2f2f2, #1c1c1c) }
* { box-sizing: border-box }
body { margin: 0; background: var(--page); color: var(--ink); font: 14px/1.45 "IBM Plex Sans Variable", "IBM Plex Sans", system-ui, sans-serif }
main { max-width: 560px; margin: 0 auto; padding: 48px 24px }
main.narrow { max-width: 400px }
h1 { font-size: 22px; line-height: 1.3; margin: 0 0 4px }
p { margin: 0 0 24px; color: var(--muted) }
ul { list-style: none; margin: 0; padding: 0 }
li { padding: 16px 0; border-top: 1px solid var(--line) }
li p { margin: 4px 0 0 }
b.code { display: block; margin-top: 8px; font-size: 28px; letter-spacing: .12em; font-variant-numeric: tabular-nums; user-select: all }
a { color: var(--accent); overflow-wrap: anywhere }
small { color: var(--muted); font-size: 12px }
button, input { font: inherit; width: 100%; height: 40px; border-radius: 6px; padding: 0 12px }
button { display: flex; justify-content: space-between; align-items: center; gap: 12px; margin: 0 0 8px; border: 1px solid var(--line);
  background: none; color: inherit; font-weight: 500; cursor: pointer }
button small { font-weight: 400 }
button:hover { background: var(--hover) }
button.strong { justify-content: center; border: 0; background: var(--ink); color: var(--page) }
input { border: 1px solid var(--field); background: var(--page); color: inherit; margin: 4px 0 8px }
:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px }
hr { border: 0; border-top: 1px solid var(--line); margin: 24px 0 }
`;

export function sendPage(reply: FastifyReply, title: string, body: Markup, { isNarrow = false } = {}) {
  const page = html`<!doctype html><html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>${title}</title><style>${new Markup(STYLE)}</style><main class="${isNarrow ? "narrow" : ""}">${body}</main></html>`;
  return reply.header("cache-control", "no-store").type("text/html; charset=utf-8").send(page.text);
}
