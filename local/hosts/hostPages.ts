/*
 * Registers the pages that play Zoom, Teams and Meet around the application, and the bundled
 * script that each page runs. A request to a page is first moved to the origin that its client
 * needs. Without `as` in the query it then gets a list of people, and with it the host page, whose
 * setup reaches the script as a JSON attribute. The TLS front starts with the first Teams request
 * and is shared by later ones until the server closes. A hook adds headers to the application's
 * own responses, and the Zoom page opens no application without them.
 */
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import type { FastifyInstance, FastifyReply } from "fastify";
import { html, sendLocalPage, sendPage } from "../service/core/htmlPage";
import { readInput } from "../service/core/readInput";
import type { Service } from "../service/service";
import { ClientParam, hostMeetingRoutes, readSetup } from "./hostMeetingRoutes";
import type { HostClient, HostSetup } from "./hostProtocol";
import { type Certificate, makeCertificate, startTlsFront } from "./tlsFront";

const CLIENTS: Record<HostClient, { title: string; steps: string }> = {
  zoom: { title: "Zoom", steps: 'Press "Open app", then "Get started".' },
  teams: { title: "Teams", steps: 'Press "Open side panel". The browser warns once about the certificate.' },
  meet: { title: "Meet", steps: 'Press "Open side panel".' },
};

/**
 * Teams' library asks its maker for a list of origins whenever it loads, and has one of its own for when there is
 * no response. Here nothing leaves the machine.
 */
const LOCAL_CONNECTIONS = `connect-src 'self' blob: data: ${["http", "https", "ws", "wss"]
  .flatMap((scheme) => [`${scheme}://localhost:*`, `${scheme}://127.0.0.1:*`])
  .join(" ")}`;

/**
 * The panel's `order: 1` keeps it to the right of the stage, whichever of the two frames was
 * appended first.
 */
const STYLE = html`<style>
main { max-width: none; padding: 0 }
#host { display: flex; flex-direction: column; height: 100dvh }
#host header, #controls, #prompt { display: flex; flex-wrap: wrap; align-items: center; gap: var(--space-2) }
#host header { padding: var(--space-2) var(--space-4); border-bottom: 1px solid var(--line) }
#prompt { margin-left: auto }
#frames { display: flex; flex: 1; justify-content: flex-end; min-height: 0; background: var(--selected) }
iframe { border: 0; background: var(--page) }
.stage { flex: 1; min-width: 0 }
.panel { order: 1; width: 360px; max-width: 100%; border-left: 1px solid var(--line) }
</style>`;

/**
 * hostShell.page.ts parses `data-setup` from `#host` and looks up `#controls`, `#prompt` and
 * `#frames`, so these names have to change in both places together.
 */
function sendHostPage(reply: FastifyReply, setup: HostSetup) {
  const title = `${CLIENTS[setup.client].title}: ${setup.name}`;
  return sendPage(
    reply,
    title,
    html`${STYLE}<div id="host" data-setup="${JSON.stringify(setup)}">
<header><strong>${title}</strong><div id="controls"></div><div id="prompt" role="status"></div></header>
<div id="frames"></div></div><script type="module" src="/hosts/${setup.client}/script"></script>`,
  );
}

/**
 * Plain pages that frame the application and answer the clients' real libraries. Teams' library only talks to
 * the application's own origin and only signs in over https, so its page lies behind a TLS front.
 */
export function hostPages(app: FastifyInstance, service: Service) {
  const { tables, people, origins, startPage } = service;
  const certificates = tables.table<Certificate>("certificates");
  // Holds the promise rather than its result. `??=` assigns it before anything is awaited, so
  // requests that arrive while the front is still starting wait for the same one instead of
  // opening a second port.
  let front: ReturnType<typeof startTlsFront> | undefined;

  const secureOrigin = async () => {
    // The stored certificate is used again if there is one, since a browser's exception holds for
    // one certificate and a new one would bring the warning back.
    const certificate = certificates.get("localhost") ?? makeCertificate();
    certificates.set("localhost", certificate);
    front ??= startTlsFront(Number(new URL(service.origin()).port), certificate);
    const { origin } = await front;
    origins.add(origin, { isApplication: true });
    return origin;
  };
  // If nobody opened the Teams page, `front` is undefined and there is nothing to stop.
  app.addHook("onClose", async () => (await front)?.stop());
  app.addHook("onSend", async ({ url }, reply) => {
    // The `\b` lets `/zoom`, `/zoom/x` and `/zoom?x=1` through but not `/zoomed`. Pages under
    // `/hosts/` don't match and so keep their own headers.
    if (!/^\/(zoom|teams|screenshare-popup)\b/.test(url)) return;
    reply.headers({
      "content-security-policy": LOCAL_CONNECTIONS,
      // Zoom demands the header. A longer time would lead the browser to https on every port of this machine.
      "strict-transport-security": "max-age=0",
      "x-content-type-options": "nosniff",
      "referrer-policy": "strict-origin-when-cross-origin",
    });
  });

  app.get<{ Querystring: { as?: string } }>("/hosts/:client", async (request, reply) => {
    const { client } = readInput(ClientParam, request.params);
    if (client === "teams") {
      const origin = await secureOrigin();
      // The front forwards bytes unchanged, so the Host header that arrives through it already
      // names its port, and the redirect happens only once. `request.url` includes the query, so a
      // chosen `as` survives.
      if (request.headers.host !== new URL(origin).host) return reply.redirect(origin + request.url);
    }
    // For browsers another site than the application, as the real one.
    if (client === "meet" && request.headers.host?.startsWith("localhost")) {
      return reply.redirect(`http://${request.headers.host.replace("localhost", "127.0.0.1")}${request.url}`);
    }
    // The form below has no action, so its buttons come back to this same URL with `as` filled in.
    if (request.query.as) return sendHostPage(reply, readSetup(request, people));
    const accounts = people
      .all()
      .map(({ email, name }) => html`<button name="as" value="${email}">${name}</button>`);
    return sendLocalPage(
      reply,
      `Join the ${CLIENTS[client].title} meeting`,
      `Choose who you are there. ${CLIENTS[client].steps}`,
      html`<form class="actions" style="flex-wrap: wrap; justify-content: start">${accounts}<button name="as" value="Robin">Robin, without an account</button></form>`,
    );
  });

  app.get("/hosts/:client/script", async (request, reply) => {
    const { client } = readInput(ClientParam, request.params);
    const entry = fileURLToPath(new URL(`./${client}.page.ts`, import.meta.url));
    // Bundled anew for each request and kept in memory, so a reload picks up changes to the page
    // or to the modules it imports.
    const { outputFiles } = await build({ entryPoints: [entry], bundle: true, format: "esm", write: false });
    return reply.type("text/javascript").send(outputFiles[0]?.text);
  });

  hostMeetingRoutes(app, service);
  for (const [client, { title, steps }] of Object.entries(CLIENTS)) {
    const text = `${steps} Sign in, then join from a private window as somebody else.`;
    startPage.add({ section: "hosts", title, text, links: { Join: `/hosts/${client}` } });
  }
}
