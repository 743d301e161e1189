import type { FastifyInstance } from "fastify";
import { z } from "zod";
import { html, onPress, postButton, row, section, sendLocalPage, status } from "../core/htmlPage";
import { readInput } from "../core/readInput";
import type { StartPage } from "../pages/startPage";
import { FEED_FAULTS, type FeedFault, type ReleaseFeed } from "./releaseFeed";

const PAGE = "/local/updates";

const versionForm = z.object({ version: z.string() });
const faultForm = z.object({ fault: z.enum(Object.keys(FEED_FAULTS) as FeedFault[]) });

/** Where a person plays the release manager: publishes and withdraws versions, and breaks the feed. */
export function updatesPage(app: FastifyInstance, feed: ReleaseFeed, startPage: StartPage) {
  const port = process.env.PORT && `PORT=${process.env.PORT} `;
  const howToInstall = html`<code>${port}npm run desktop installed</code> in a second terminal installs the app and starts it.`;
  startPage.add({
    section: "manage",
    title: "Update the desktop app",
    text: html`${howToInstall} Publish the next version, and check for updates there.`,
    links: { Releases: PAGE },
  });

  app.get(PAGE, (_request, reply) => {
    const next = feed.nextVersion();
    const versions = feed.versions().map((version) => {
      const isFirst = !feed.published().includes(version);
      return row(
        `Version ${version}`,
        isFirst ? "The version of the sources" : "Published here",
        version === feed.latest() && status("success", "Latest"),
        !isFirst && postButton("Withdraw", `${PAGE}/withdraw`, { fields: { version } }),
      );
    });
    const faults = Object.entries(FEED_FAULTS).map(
      ([fault, label]) =>
        html`<option value="${fault}" ${fault === feed.fault && "selected"}>${label}</option>`,
    );
    return sendLocalPage(
      reply,
      "Releases",
      html`${howToInstall} The window of <code>npm start</code> is a development run, and always up to date.`,
      section("Versions", [
        row(
          `Version ${next}`,
          "Not published yet",
          postButton("Publish", `${PAGE}/publish`, { fields: { version: next }, isStrong: true }),
        ),
        versions,
      ]),
      section("Faults", [
        row(
          "The feed",
          `Now: ${FEED_FAULTS[feed.fault].toLowerCase()}. The app notices a stall after 30 seconds.`,
          postButton("Set", `${PAGE}/fault`, {
            inputs: html`<select name="fault" aria-label="Fault">${faults}</select>`,
          }),
        ),
      ]),
    );
  });

  onPress(app, PAGE, "publish", (body) => feed.publish(readInput(versionForm, body).version));
  onPress(app, PAGE, "withdraw", (body) => feed.withdraw(readInput(versionForm, body).version));
  onPress(app, PAGE, "fault", (body) => {
    feed.fault = readInput(faultForm, body).fault;
  });
}
