import type { FastifyInstance } from "fastify";
import { z } from "zod";
import { html, linkButton, postButton, row, section, sendLocalPage, sendPage } from "../core/htmlPage";
import { readInput } from "../core/readInput";
import { forbidden } from "../core/refusal";
import type { Service } from "../service";

const SUPPORT_ADDRESS = "support@tessavon.example";
const FORM_PATH = "/support/requests/new";

const Sender = z.object({ name: z.string().max(200).default(""), email: z.string().max(320).default("") });
const SupportRequest = Sender.extend({ message: z.string().trim().min(1).max(5000) });

/** The chat vendor's script: its commands, and a window that frames the request form. */
const WIDGET_SCRIPT = `(() => {
  const chat = document.createElement("section");
  chat.ariaLabel = "Support chat";
  chat.hidden = true;
  chat.style.cssText = "position:fixed;right:12px;bottom:12px;z-index:9999;overflow:hidden;border-radius:10px;" +
    "width:min(340px,100vw - 24px);height:min(432px,100vh - 72px);box-shadow:var(--shadow-dialog);pointer-events:auto";
  chat.innerHTML = '<iframe title="Support chat" style="width:100%;height:100%;background:var(--page)"></iframe>' +
    '<button aria-label="Close chat" style="position:absolute;top:12px;right:12px;width:32px;height:32px">✕</button>';
  document.body.append(chat);
  const [frame, close] = chat.children;
  let user = {};
  const commands = {
    "webWidget show": () => (chat.hidden = false),
    "webWidget hide": () => (chat.hidden = true),
    "webWidget open": () => (frame.src = "${FORM_PATH}?" + new URLSearchParams(user)),
    "webWidget identify": (given) => (user = given),
    "webWidget chat:end": () => frame.removeAttribute("src"),
    "webWidget logout": () => (user = {}),
    "webWidget reset": () => {},
    "webWidget:on close": (handler) => (close.onclick = handler),
  };
  window.zE = (target, command, argument) => void commands[target + " " + command](argument);
})();`;

/** The support page, the help centre's request form and the chat. Requests arrive in the mail box. */
export function supportDesk(app: FastifyInstance, { mail, startPage }: Pick<Service, "mail" | "startPage">) {
  app.get<{ Querystring: { key?: string } }>("/support/widget.js", (request, reply) => {
    if (!request.query.key) throw forbidden("The widget needs its key.");
    return reply.type("text/javascript; charset=utf-8").send(WIDGET_SCRIPT);
  });

  app.get("/support", (_request, reply) =>
    sendLocalPage(
      reply,
      "Support",
      "Plays the support site.",
      section("Help", [
        row(
          "DRM or forensic watermarking?",
          "DRM keeps video from being captured, and needs buffered delivery. A forensic watermark tells whose copy leaked, and needs files delivered in real time. A presentation has one or the other.",
          linkButton("Devices for DRM", "/support/digital-rights-management"),
        ),
        row(
          "Ask a question",
          "Your request arrives in the mail box.",
          linkButton("Submit a request", FORM_PATH),
        ),
      ]),
    ),
  );

  app.get(FORM_PATH, (request, reply) => {
    const { name, email } = readInput(Sender, request.query);
    const inputs = html`<label class="field">Name<input name="name" value="${name}"></label>
<label class="field">Email address<input name="email" type="email" value="${email}" required></label>
<label class="field">How can we help?<textarea name="message" rows="5" style="font: var(--text-body-md)" required></textarea></label>`;
    const form = postButton("Send", "/support/requests", { inputs, isStrong: true });
    return sendPage(reply, "Support", html`<h2 style="margin: 0">Support</h2>${form}`, { isNarrow: true });
  });

  app.post("/support/requests", (request, reply) => {
    const { name, email, message } = readInput(SupportRequest, request.body);
    mail.send({
      to: SUPPORT_ADDRESS,
      subject: `Support request from ${`${name} <${email}>`.trim()}`,
      text: message,
    });
    const thanks = html`<h2 style="margin: 0 0 8px">Message sent</h2><p>It is in the mail box.</p>`;
    return sendPage(reply, "Support", thanks, { isNarrow: true });
  });

  startPage.add({
    section: "manage",
    title: "Reach support",
    text: 'Choose "Contact support" in the account menu of the desktop window or of a meeting. The message arrives in the mail box.',
    links: { "Support page": "/support" },
  });
}
