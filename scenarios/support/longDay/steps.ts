import { PNG } from "pngjs";
import { LIVE_PRESENTERS } from "../../../local/service/presenters/livePresenters";
import { PATIENCE_MS, pause, until } from "../expect";
import { shiftClock } from "../harness";
import { setHidden } from "../setHidden";
import { clickOverlayControl, drawLine, isMagenta, pickUpPen } from "../stagePixels";
import { ADMIN, BROWSER_PRESENTER, type Day, FIREFOX_VIEWER, MEETING, PRESENTER } from "./openDay";
import { SOURCES, type SourceName } from "./sources";

/** Of the pixels of a screenshot. */
const SAMPLE_EVERY = 7;
const STROKE_LIFE_MS = 10_000;

type Random = () => number;

export interface Step {
  /** A long one is drawn a fifth as often. */
  isRare?: true;
  /** Whether somebody could do it now. */
  isPossible(day: Day): boolean;
  /** Does it, and sets what should be live after it. */
  play(day: Day, random: Random): Promise<unknown>;
}

const isLive = ({ live }: Day) => live !== undefined;
const isFileLive = ({ live }: Day) => live !== undefined && SOURCES[live].kind === "file";
const isLiveFrom = (by: "console" | "browser") => (day: Day) =>
  day.live !== undefined && SOURCES[day.live].by === by;

// ---- what presenters and viewers do

const presenterOf = (day: Day, name: SourceName) =>
  SOURCES[name].by === "console" ? day.console : day.panel;

async function stop(day: Day): Promise<void> {
  if (!day.live) return;
  if (SOURCES[day.live].by === "browser") await day.panel.open();
  await presenterOf(day, day.live).stop();
  day.live = undefined;
}

async function present(day: Day, name: SourceName): Promise<void> {
  const source = SOURCES[name];
  const isSwitch =
    day.live &&
    SOURCES[day.live].by === source.by &&
    (source.by === "browser" || day.isArrangedFor(source.needs));
  if (!isSwitch) await stop(day);
  if (source.by === "browser") await day.panel.open();
  else await day.arrange(source.needs);
  await source.choose(day);
  if (!isSwitch) await presenterOf(day, name).start();
  day.live = name;
}

/** The state of the room's playback record. */
async function playbackState({ control }: Day): Promise<string | undefined> {
  const [seat] = await control.listSeats();
  return (await control.listPlaybackRecords(seat?.roomId ?? "")).at(-1)?.state;
}

async function play(day: Day): Promise<void> {
  if ((await playbackState(day)) === "playing") return;
  await day.bar.play();
  await until("the room plays", async () => (await playbackState(day)) === "playing");
}

async function pauseFile(day: Day): Promise<void> {
  if ((await playbackState(day)) !== "playing") return;
  await day.bar.pause();
  await until("the room is paused", async () => (await playbackState(day)) !== "playing");
}

type Rgb = [red: number, green: number, blue: number];

async function everybodySees(
  viewers: Partial<Day["viewers"]>,
  what: string,
  isThere: (colours: Rgb[]) => boolean,
  withinMs = PATIENCE_MS,
): Promise<void> {
  await Promise.all(
    Object.entries(viewers).map(([name, viewer]) =>
      until(
        `${name} sees ${what}`,
        async () => {
          const { data } = PNG.sync.read(await viewer.screenshot());
          const colours: Rgb[] = [];
          for (let at = 0; at < data.length; at += 4 * SAMPLE_EVERY) {
            colours.push([data[at] ?? 0, data[at + 1] ?? 0, data[at + 2] ?? 0]);
          }
          return isThere(colours);
        },
        { everyMs: 500, withinMs },
      ),
    ),
  );
}

async function draw(day: Day): Promise<void> {
  const { chromium, viewers } = day;
  // Firefox can't mark the file's frames, and shows neither it nor what is drawn on it.
  const watching = day.live === "marked file" ? { chromium: viewers.chromium } : viewers;
  await pickUpPen(chromium);
  try {
    for (let attempt = 1; ; attempt++) {
      await drawLine(chromium, [0.2, 0.35], [0.7, 0.5]);
      try {
        await everybodySees(watching, "the line", (colours) => colours.some(isMagenta), STROKE_LIFE_MS);
        break;
      } catch (error) {
        // What is drawn without a connection stays with the person who draws.
        if (attempt === 6) throw error;
      }
    }
  } finally {
    await clickOverlayControl(chromium, (options) =>
      chromium.getByRole("button", { name: "Stop drawing" }).click(options),
    );
  }
  await everybodySees(watching, "no line any more", (colours) => !colours.some(isMagenta));
}

/** Somebody else presents too, and everybody is made to watch them for a while. */
async function pinAnother(day: Day): Promise<void> {
  const { chromium, control, viewers } = day;
  const isGreenish = ([red, green, blue]: Rgb) => green > red + 15 && green > blue + 15;
  await control.presentLive(MEETING, "green");
  try {
    const tile = chromium.getByRole("group", { name: LIVE_PRESENTERS.green.name });
    await control.forget();
    const pin = async () => {
      await clickOverlayControl(chromium, (options) =>
        tile.getByTitle("Pin stream for all participants").click(options),
      );
      const question = chromium.getByRole("button", { name: "OK" });
      if (await question.isVisible()) await question.click();
    };
    await pin();
    const isPinned = async () => {
      const events = await control.listEvents("pin-room");
      if (events.some(({ direction }) => direction === "received")) return true;
      // While the page reconnects, it refuses a press. Each refusal is closed, so that it counts once.
      const refusals = await chromium
        .getByText("Pin failed")
        .evaluateAll((texts) => texts.map((text) => (text as HTMLElement).click()));
      if (refusals.length > 0) await pin();
      return false;
    };
    await until("the service hears of the pin", isPinned, { everyMs: 2_000 });
    await everybodySees(
      viewers,
      "the pinned presentation",
      (colours) => colours.filter(isGreenish).length > colours.length / 2,
    );
  } finally {
    await control.stopLive("green");
  }
}

// ---- accidents

/** The presentation may have ended. What the presenter's own page says of it must then be true for everybody. */
async function askPresenter(day: Day): Promise<void> {
  if (!day.live) return;
  const { by } = SOURCES[day.live];
  // A presentation whose presenter was silent for too long ends some seconds after they are back.
  await day.control.forget();
  await until("the presenter is heard again, or has lost the seat", async () => {
    const [beat] = await day.control.listEvents("publisher-heartbeat");
    return beat || (await day.control.listSeats()).length === 0;
  });
  const { button } = by === "console" ? day.console : day.panel;
  let said: string | undefined;
  let saidSince = 0;
  await until("the presenter's page and the service agree whether they are live", async () => {
    // It closes when its user may present no more.
    if (by === "browser") await day.panel.open();
    const [live, idle] = [await button("Stop presenting").count(), await button("Start presenting").count()];
    const hasSeat = (await day.control.listSeats()).length > 0;
    const says = live + idle === 1 && hasSeat === live > 0 ? (live ? "live" : "idle") : undefined;
    if (says !== said) saidSince = Date.now();
    said = says;
    // A connection that was interrupted may still fail.
    return says && Date.now() - saidSince > (says === "live" ? 15_000 : 3_000);
  });
  if (said !== "idle") return;
  day.live = undefined;
  day.harness.step("  it has ended the presentation");
}

const wait = (random: Random, from: number, to: number) => pause((from + random() * (to - from)) * 1000);

async function freezeGateway({ harness }: Day, seconds: number): Promise<void> {
  const gateway = await harness.service.gateway();
  gateway.freeze();
  await pause(seconds * 1000);
  gateway.thaw();
}

/** An accident that a presentation survives. */
const survived = (play: Step["play"], isPossible = isLive): Step => ({ isPossible, play });
/** One that can end the presentation. */
const ending = (play: Step["play"], isPossible = isLive): Step => ({
  isPossible,
  async play(day, random) {
    await play(day, random);
    await askPresenter(day);
  },
});

/** Returns one that is possible now, with its name. */
export function drawStep(day: Day, random: Random): [name: string, step: Step] {
  const possible = Object.entries(STEPS).filter(([, { isPossible }]) => isPossible(day));
  for (;;) {
    const drawn = possible[Math.floor(random() * possible.length)];
    if (drawn && (!drawn[1].isRare || random() < 0.2)) return drawn;
  }
}

export function findStep(name: string): [name: string, step: Step] {
  const step = STEPS[name];
  if (!step) throw new Error(`No step "${name}". There are: ${Object.keys(STEPS).join(", ")}`);
  return [name, step];
}

const STEPS: Record<string, Step> = {
  ...Object.fromEntries(
    Object.keys(SOURCES).map((name) => [
      `present: ${name}`,
      { isPossible: ({ live }: Day) => live !== name, play: (day: Day) => present(day, name as SourceName) },
    ]),
  ),
  stop: { isPossible: isLive, play: stop },
  play: { isPossible: isFileLive, play },
  pause: { isPossible: isFileLive, play: pauseFile },
  step: {
    isPossible: isFileLive,
    async play(day, random) {
      await pauseFile(day);
      await day.bar.step(random() < 0.5 ? "forward" : "backward", 1 + Math.floor(random() * 3));
    },
  },
  seek: {
    isPossible: isFileLive,
    async play(day, random) {
      const { count } = SOURCES[day.live as SourceName].numbers;
      await day.bar.seek((random() * 0.7 * count) / 25);
    },
  },

  draw: { isPossible: ({ live }) => live !== undefined && SOURCES[live].kind !== "scene", play: draw },
  "pin another": { isPossible: isLive, play: pinAnother },

  "gateway frozen for 5 s": survived((day) => freezeGateway(day, 5)),
  "gateway frozen for 30 s": ending((day) => freezeGateway(day, 30)),
  "service restarted": survived(async (day, random) => {
    await day.harness.restartService({ downMs: random() * 8_000 });
    await day.setUpService();
  }),
  "storage refuses": survived(async ({ control }, random) => {
    const viewers = [ADMIN, FIREFOX_VIEWER];
    for (const viewer of viewers) await control.setPlaybackFault(viewer, { refuseMedia: 503 });
    await wait(random, 2, 10);
    for (const viewer of viewers) await control.setPlaybackFault(viewer, {});
  }),
  "viewer offline": survived(async ({ chromium, control }, random) => {
    await chromium.context().setOffline(true);
    await control.dropConnections(ADMIN);
    await wait(random, 3, 40);
    await chromium.context().setOffline(false);
  }),
  "console offline": ending(async ({ console, control }, random) => {
    await console.page.context().setOffline(true);
    await control.dropConnections(PRESENTER);
    await wait(random, 3, 40);
    await console.page.context().setOffline(false);
  }, isLiveFrom("console")),
  "browser presenter offline": ending(async ({ browser, control }, random) => {
    await browser.context().setOffline(true);
    await control.dropConnections(BROWSER_PRESENTER);
    await wait(random, 3, 40);
    await browser.context().setOffline(false);
  }, isLiveFrom("browser")),
  "console reloaded": ending(({ console }) => console.page.reload(), isLiveFrom("console")),
  "browser presenter reloaded": ending(async (day) => {
    await day.reloadBrowserPresenter();
  }, isLiveFrom("browser")),
  "desktop process killed": ending(async (day) => {
    day.desktop.process.kill("SIGKILL");
    await day.desktop.stop();
    await day.openConsole();
  }, isLiveFrom("console")),
  "console signed out": ending(async (day) => {
    const { page } = day.console;
    await page.getByRole("button", { name: "Account", exact: true }).click();
    await page.getByRole("menuitem", { name: "Sign out" }).click();
    const signInField = page.getByLabel("Email address");
    // Asks if that ends the presentation, or an upload.
    const agree = page.getByRole("dialog").getByRole("button", { name: "Sign out" });
    await agree.or(signInField).waitFor();
    if (await agree.isVisible()) await agree.click();
    await signInField.waitFor();
    await day.signInToConsole();
  }, isLiveFrom("console")),
  "workspace switched": {
    // While somebody presents, the switch is locked.
    isPossible: ({ live }) => live === undefined,
    async play({ console }) {
      const agree = console.page.getByRole("dialog").getByRole("button", { name: "Switch" });
      for (const name of ["Northlight Films", "Iris"]) {
        // Asks if an upload ends with the page.
        await Promise.all([console.chooseWorkspace(name), agree.click({ timeout: 5_000 }).catch(() => {})]);
      }
    },
  },
  "right to present withdrawn": ending(async ({ control, harness, live }) => {
    const person = live && SOURCES[live].by === "browser" ? BROWSER_PRESENTER : PRESENTER;
    await control.setPermissions(MEETING, person, { canPresent: false });
    try {
      await harness.untilSeatIsFree();
    } finally {
      await control.setPermissions(MEETING, person, { canPresent: true });
    }
  }),
  "viewer's clock 40 s ahead": survived(async ({ chromium }) => {
    await chromium.evaluate(shiftClock, 40_000);
    await pause(5_000);
    await chromium.evaluate(shiftClock, -40_000);
  }),
  "viewer's tab hidden for a minute": {
    isRare: true,
    isPossible: isLive,
    async play({ chromium }) {
      await chromium.evaluate(setHidden, true);
      await pause(60_000);
      await chromium.evaluate(setHidden, false);
    },
  },
};
