import type { FastifyInstance } from "fastify";
import { z } from "zod";
import { linkButton, onPress, postButton, row, section, sendLocalPage, status } from "../core/htmlPage";
import { readInput } from "../core/readInput";
import type { PlaybackFault } from "../playback/playbackFaults";
import { FILE_PRESENTER, sampleAssetId } from "../presenters/presenters";
import { viewerFaults } from "../presenters/presentersPage";
import { SAMPLE_VIDEOS } from "../presenters/sampleVideos";
import type { Service } from "../service";
import { KEY_SYSTEM_COOKIE, KEY_SYSTEMS, keySystemOf } from "./keySystemChoice";

const PATH = "/protected";
const MEETING_ID = "demo";
const RATES = ["25", "60"] as const;
const LICENSE_FAULTS: Record<string, PlaybackFault> = {
  Granted: {},
  Refused: { license: "refuse" },
  Failing: { license: "fail" },
  Empty: { license: "empty" },
};
const KEY_SYSTEM_LABELS = { software: "Software", hardware: "Hardware", none: "None" };

/** Lets a person present an encrypted sample video, choose this browser's key system, and deny licenses. */
export function protectedPage(app: FastifyInstance, service: Service) {
  const { presenters, startPage } = service;
  startPage.add({
    section: "watch",
    title: "Watch a protected video",
    text: "The video is encrypted and plays only with a license. See what a viewer gets who has no key system, or is refused.",
    links: { "Protected presentations": PATH },
  });

  const videoRow = (rate: (typeof RATES)[number]) => {
    const name = sampleAssetId(rate, true);
    const seat = presenters.seatOf(FILE_PRESENTER);
    const present = (label: string, protection: string) =>
      postButton(label, `${PATH}/present`, { fields: { rate, protection } });
    const actions =
      seat?.damOptions?.assetId === name
        ? [
            status("live", seat.drmHardware ? "Live, hardware DRM" : "Live"),
            postButton("Stop", `${PATH}/stop`),
          ]
        : [present("Present", "software"), present("Present with hardware DRM", "hardware")];
    return row(name, `${SAMPLE_VIDEOS[rate].fps} frames a second, one minute`, actions);
  };

  const faults = viewerFaults(app, PATH, service, LICENSE_FAULTS);

  app.get(PATH, (request, reply) => {
    const keySystemButtons = KEY_SYSTEMS.map((choice) =>
      postButton(KEY_SYSTEM_LABELS[choice], `${PATH}/key-system`, {
        fields: { choice },
        isStrong: keySystemOf(request) === choice,
      }),
    );
    return sendLocalPage(
      reply,
      "Protected presentations",
      "Encryption, licenses and refusals are real. The key system is the browser's ClearKey under Widevine's name: it shows the key to the page and blacks out no screenshot.",
      section(`Encrypted videos, presented by ${FILE_PRESENTER.name}`, RATES.map(videoRow)),
      section("Watch", [
        row("This browser's key system", "Reload the meeting after a change.", keySystemButtons),
        row(
          "Open the meeting",
          "Chromium without a graphics card asks for graphics acceleration: use Firefox, or start it with --enable-unsafe-swiftshader.",
          linkButton("Meeting", `/web/meeting/${MEETING_ID}`, { isStrong: true }),
        ),
      ]),
      faults("The next license of one viewer"),
    );
  });

  onPress(app, PATH, "present", (body) => {
    const Input = z.object({ rate: z.enum(RATES), protection: z.enum(["software", "hardware"]) });
    const { rate, protection } = readInput(Input, body);
    return presenters.presentSample(MEETING_ID, rate, protection);
  });
  onPress(app, PATH, "stop", () => presenters.leave(FILE_PRESENTER));
  app.post(`${PATH}/key-system`, (request, reply) => {
    const { choice } = readInput(z.object({ choice: z.enum(KEY_SYSTEMS) }), request.body);
    return reply.setCookie(KEY_SYSTEM_COOKIE, choice, { path: "/", sameSite: "lax" }).redirect(PATH, 303);
  });
}
