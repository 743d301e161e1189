/*
 * Serves the whole mail box as an HTML page, latest mail first, with the code and the link of a
 * mail shown where it has them.
 */
import type { FastifyInstance } from "fastify";
import { html, sendLocalPage } from "../core/htmlPage";
import type { Service } from "../service";

/** The mail box of everybody, for people who try the system out on their own machine. */
export function mailPage(app: FastifyInstance, { mail }: Service) {
  app.get("/mail", async (_request, reply) => {
    const mails = mail.list();
    // The time is an ISO string in UTC, so slice(11, 19) cuts out hours to seconds, such as
    // 09:30:05.
    const list = html`<ul>${mails.map(
      (
        one,
      ) => html`<li><strong>${one.subject}</strong><br><small>to ${one.to}, ${one.at.slice(11, 19)} UTC</small>
<p>${one.text}</p>${one.code && html`<b class="code">${one.code}</b>`}${one.link && html`<p><a href="${one.link}">${one.link}</a></p>`}</li>`,
    )}</ul>`;
    const hint =
      "Every message the service sends lands here, whoever it is for. The page looks for new ones by itself.";
    // Has the browser load the page again after four seconds.
    reply.header("refresh", "4");
    return sendLocalPage(reply, "Mail", hint, mails.length > 0 ? list : html`<p>No mail yet.</p>`);
  });
}
