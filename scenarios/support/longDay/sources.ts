import type { Day } from "./openDay";

export const FPS = 25;

export type SourceName =
  | "window"
  | "buffered window"
  | "marked window"
  | "protected window"
  | "real-time file"
  | "marked file"
  | "buffered file"
  | "protected file"
  | "channel"
  | "cloud file"
  | "3D scene"
  | "tab"
  | "browser file";

export interface Arrangement {
  drm?: boolean;
  forensicWatermark?: boolean;
  /** Files for a channel have a list of their own. */
  channel?: boolean;
}

interface Numbers {
  first: number;
  count: number;
}

export interface SourceOfDay {
  by: "console" | "browser";
  /** A capture always moves; a file rests or plays, as the room's record says. */
  kind: "capture" | "file" | "scene";
  /** What its frames count through. No two sources share a number. */
  numbers: Numbers;
  /** What must be set before it is chosen; the rest is off. */
  needs?: Arrangement;
  /** Selects it. While its presenter is live, it takes the place of what is presented. */
  choose(day: Day): Promise<unknown>;
}

/** Long enough not to end between two steps. */
const FILM_SECONDS = 150;
const film = (first: number) => ({ first, count: FILM_SECONDS * FPS });
export const FILMS = {
  "take.mp4": film(10_000),
  "marked.mp4": film(5_000),
  "reel.mp4": film(15_000),
  "master.mp4": film(20_000),
  "scene.mp4": film(25_000),
  "browser.mp4": film(30_000),
};
/** What is captured repeats itself. */
const captured = (first: number) => ({ first, count: 10 * FPS });
export const WINDOWS = {
  "Reel 1": captured(35_000),
  "Reel 2": captured(36_000),
  "Reel 3": captured(37_000),
};
export const TAB = { title: "Counting", numbers: captured(40_000) };
/** It comes with the service. */
export const CLOUD_FILM = { name: "Harbour at dawn.mp4", numbers: { first: 2000, count: 30 * FPS } };

const pickWindow = (title: keyof typeof WINDOWS, isBuffered: boolean): SourceOfDay => ({
  by: "console",
  kind: "capture",
  numbers: WINDOWS[title],
  async choose({ console }) {
    await console.setScreenshareBuffering(isBuffered);
    await console.pick(title);
  },
});

const chooseFile = (name: keyof typeof FILMS): SourceOfDay => ({
  by: "console",
  kind: "file",
  numbers: FILMS[name],
  choose: (day) => day.chooseFile(name),
});

export const SOURCES: Record<SourceName, SourceOfDay> = {
  window: pickWindow("Reel 1", false),
  "buffered window": pickWindow("Reel 1", true),
  "marked window": { ...pickWindow("Reel 2", false), needs: { forensicWatermark: true } },
  "protected window": { ...pickWindow("Reel 3", true), needs: { drm: true } },
  "real-time file": chooseFile("take.mp4"),
  "marked file": { ...chooseFile("marked.mp4"), needs: { forensicWatermark: true } },
  "buffered file": chooseFile("reel.mp4"),
  "protected file": { ...chooseFile("master.mp4"), needs: { drm: true } },
  channel: { ...chooseFile("scene.mp4"), needs: { channel: true } },
  "cloud file": {
    by: "console",
    kind: "file",
    numbers: CLOUD_FILM.numbers,
    async choose(day) {
      await day.openIntegration("Iconik");
      await day.cloudFilm.click();
    },
  },
  "3D scene": {
    by: "console",
    kind: "scene",
    numbers: { first: 0, count: 0 },
    async choose(day) {
      await day.openIntegration("Miris");
      await day.console.page
        .getByTestId("miris-asset-list")
        .getByRole("button", { name: "Colour cube" })
        .click();
      await day.console.button("Continue").click();
    },
  },
  tab: { by: "browser", kind: "capture", numbers: TAB.numbers, choose: ({ panel }) => panel.addScreen() },
  "browser file": {
    by: "browser",
    kind: "file",
    numbers: FILMS["browser.mp4"],
    choose: ({ live, panel }) => (live ? panel.show("browser.mp4") : panel.row("browser.mp4").click()),
  },
};

/** Frames that no page may be able to read. */
export const PROTECTED: Numbers[] = [SOURCES["protected window"].numbers, SOURCES["protected file"].numbers];
/** Frames that a viewer's page never shows without their mark. What is buffered comes with it from the service. */
export const MARKED: Numbers[] = [SOURCES["marked file"].numbers];
export const CAPTURED: Numbers[] = [...Object.values(WINDOWS), TAB.numbers];
