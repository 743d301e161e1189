/*
 * Serves the local page that starts and stops scripted presenters in one demo meeting and disturbs
 * single viewers of it. Rendering reads seats, attendance and faults afresh on each request, so
 * the page keeps no state of its own. The buttons post to actions registered through `onPress`,
 * which check the body and then call the presenters or the playback faults.
 */
import { isDeepStrictEqual } from "node:util";
import type { FastifyInstance } from "fastify";
import { z } from "zod";
import { linkButton, onPress, postButton, row, section, sendLocalPage, status } from "../core/htmlPage";
import { readInput } from "../core/readInput";
import type { Participant } from "../meeting/attendance";
import type { PlaybackFault } from "../playback/playbackFaults";
import type { Service } from "../service";
import { LIVE_PRESENTERS, type LivePresenterName } from "./livePresenters";
import { FILE_PRESENTER } from "./presenters";
import { SAMPLE_VIDEOS, type SampleRate } from "./sampleVideos";

const PATH = "/presenters";
const MEETING_ID = "demo";
/**
 * Object keys that look like integers are listed first, so the plain order would be 24, 25, 60,
 * 23.976, 29.97. The numeric sort gives 23.976, 24, 25, 29.97, 60.
 */
const RATES = (Object.keys(SAMPLE_VIDEOS) as SampleRate[]).sort((a, b) => Number(a) - Number(b));
const LIVE_NAMES = Object.keys(LIVE_PRESENTERS) as LivePresenterName[];

/**
 * The key is both the button's label and the value it posts, so renaming one changes the accepted
 * input too. The values must differ from each other, because the active button is found by
 * comparing them.
 */
const FAULTS: Record<string, PlaybackFault> = {
  "No fault": {},
  "Late records": { recordDelayMs: 500 },
  "Media held": { holdMedia: true },
  "Media refused": { refuseMedia: 503 },
};

/** Lets a person disturb single viewers of the demo meeting. Returns the page's section for it. */
export function viewerFaults(
  app: FastifyInstance,
  page: string,
  { presenters, playback, meetings }: Service,
  faults: Record<string, PlaybackFault>,
) {
  // This registers a route, so `viewerFaults` is called once while the app is set up, and only the
  // function it returns runs for each page.
  onPress(app, page, "fault", (body) => {
    const { who, fault } = readInput(z.object({ who: z.string(), fault: z.enum(Object.keys(faults)) }), body);
    // The schema admits only labels from `faults`, so the empty fallback is there for the type.
    playback.faults.set(who, faults[fault] ?? {});
  });
  const viewerRow = ({ id, name, isGuest }: Participant) => {
    // The button in force is found by value: a viewer whose faults equal `{ recordDelayMs: 500 }`
    // gets "Late records" as the strong one. The deep comparison is needed because the stored
    // object need not be the same instance.
    const buttons = Object.entries(faults).map(([label, fault]) =>
      postButton(label, `${page}/fault`, {
        fields: { who: id, fault: label },
        isStrong: isDeepStrictEqual(playback.faults.of(id), fault),
      }),
    );
    return row(name, isGuest ? "Guest" : "Signed in", buttons);
  };
  return (title: string) => {
    // Scripted presenters join the meeting like anybody else, so they are taken out of the list of
    // viewers.
    const viewers = meetings.attendance
      .participants(MEETING_ID)
      .filter(({ id }) => !presenters.isScripted(id));
    const nobodyRow = row("Nobody is in the meeting", "Reload this page after joining.");
    return section(title, viewers.length > 0 ? viewers.map(viewerRow) : [nobodyRow]);
  };
}

/** Lets a person start and stop the scripted presenters in the demo meeting, and disturb its viewers. */
export function presentersPage(app: FastifyInstance, service: Service) {
  const { presenters, livePresenters, startPage } = service;
  startPage.add({
    section: "watch",
    title: "Review a video together, to the frame",
    text: "A scripted presenter shows a video with numbered frames. Pause it in one window: every window stops on the same number.",
    links: { "Sample presentations": PATH },
  });
  startPage.add({
    section: "watch",
    title: "Choose, pin and draw",
    text: "Start several live presenters, or an HDR chart. Choose one for yourself, pin one for everybody, and draw on the picture.",
    links: { "Live presenters": PATH },
  });

  const liveRow = (name: LivePresenterName) => {
    const cast = LIVE_PRESENTERS[name];
    // The seat decides which button is shown, so a presentation that ended by other means offers
    // "Go live" again on the next load.
    const actions = presenters.seatOf(cast)
      ? [status("live", "Live"), postButton("Stop", `${PATH}/live/stop`, { fields: { name } })]
      : postButton("Go live", `${PATH}/live`, { fields: { name } });
    return row(cast.title, cast.name, actions);
  };

  const videoRow = (rate: SampleRate) => {
    const { name, duration } = SAMPLE_VIDEOS[rate];
    // One presenter shows all the sample videos, so holding a seat is not enough: the asset id
    // tells which row is live. The plain name matches because this page presents without
    // protection.
    const isLive = presenters.seatOf(FILE_PRESENTER)?.damOptions?.assetId === name;
    const actions = isLive
      ? [status("live", "Live"), postButton("Stop", `${PATH}/stop`)]
      : postButton("Present", `${PATH}/present`, { fields: { rate } });
    return row(name, `${rate} frames a second, ${Math.round(duration)} seconds`, actions);
  };

  // Called outside the request handler, since it registers the fault action as well as returning
  // the section.
  const faults = viewerFaults(app, PATH, service, FAULTS);
  app.get(PATH, (_request, reply) => {
    const meetingRow = row(
      "Open the meeting",
      "The first person who signs in is its admin and controls playback. Open the same link in a private window to watch as a guest.",
      linkButton("Meeting", `/web/meeting/${MEETING_ID}`, { isStrong: true }),
    );
    return sendLocalPage(
      reply,
      "Sample presentations",
      'Scripted presenters, for trying the meeting without a second desktop. Press "Present", then open the meeting.',
      section(`Videos with numbered frames, presented by ${FILE_PRESENTER.name}`, RATES.map(videoRow)),
      section("Live presenters", LIVE_NAMES.map(liveRow)),
      section("Watch", [meetingRow]),
      faults("Faults for one viewer"),
    );
  });

  const press = (action: string, run: (body: unknown) => unknown) => onPress(app, PATH, action, run);
  // The name is checked against the known presenters before it is used as a key of
  // `LIVE_PRESENTERS`.
  const liveNameOf = (body: unknown) => readInput(z.object({ name: z.enum(LIVE_NAMES) }), body).name;
  // If a video is already being presented, this switches to the chosen one in the same room when
  // the protection is unchanged.
  press("present", (body) =>
    presenters.presentSample(MEETING_ID, readInput(z.object({ rate: z.enum(RATES) }), body).rate),
  );
  press("stop", () => presenters.leave(FILE_PRESENTER));
  press("live", (body) => livePresenters.present(MEETING_ID, liveNameOf(body)));
  press("live/stop", (body) => livePresenters.leave(liveNameOf(body)));
}
