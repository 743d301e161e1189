import type { FastifyInstance } from "fastify";
import { html, sendPage } from "../core/htmlPage";

/** The article that a viewer is sent to whose device may not show a protected presentation. */
export function helpPage(app: FastifyInstance) {
  app.get("/support/digital-rights-management", (_request, reply) =>
    sendPage(
      reply,
      "Protected presentations",
      html`<h1>Protected presentations</h1>
<p>Some presenters allow their pictures only on devices that keep them inside the graphics hardware, where nothing can record them.</p>
<ul><li><strong>On a Mac</strong><p>Open the meeting in Safari.</p></li>
<li><strong>On Windows</strong><p>Open the meeting in Chrome or Edge, with graphics acceleration turned on.</p></li></ul>`,
    ),
  );
}
