import type { Locator, Page } from "playwright-core";
import { assert, pause, until } from "./expect";
import { restingFrame } from "./restingFrame";

const READY_BUTTON = "button:not([aria-disabled])";
const STEP_LABELS = { forward: "Step forward one frame", backward: "Step back one frame" };

/** The playback controls of a meeting page, used as a person does, with mouse and keyboard. */
export function playbackBar(page: Page) {
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const slider = page.getByRole("slider", { name: "Position" });
  let wiggle = 0;
  const wake = () => page.mouse.move(200 + (++wiggle % 2), 100);

  /** Runs an action of Playwright while the mouse keeps the controls from hiding. */
  async function whileShown<Result>(act: (options: { timeout: number }) => Promise<Result>): Promise<Result> {
    for (let attemptsLeft = 12; ; attemptsLeft--) {
      await wake();
      try {
        return await act({ timeout: 2500 });
      } catch (error) {
        if (attemptsLeft === 0 || (error as Error).name !== "TimeoutError") throw error;
      }
    }
  }

  /** Leaves the mouse on the button, once that is enabled. */
  async function pointAt(target: Locator): Promise<void> {
    await whileShown(async (options) => {
      await target.click({ ...options, trial: true });
      await target.hover(options);
    });
  }

  /**
   * Runs a press, and returns whether its event has reached such a control: they hide while the mouse rests, and a
   * player that starts to buffer disables the buttons, also under the mouse.
   */
  async function reaches(
    control: string,
    event: "click" | "pointerdown" | "keydown",
    press: () => Promise<unknown>,
  ): Promise<boolean> {
    const outcome = await page.evaluateHandle(
      ([control, event]) => {
        const outcome = { isTaken: false };
        const note = ({ target }: Event) => {
          outcome.isTaken = (target as Element).closest(control) !== null;
        };
        window.addEventListener(event, note, { capture: true, once: true });
        return outcome;
      },
      [control, event] as const,
    );
    await press();
    return (await outcome.jsonValue()).isTaken;
  }

  async function click(name: string): Promise<void> {
    // Only "Play" is remembered until the player is ready.
    const control = name === "Play" ? "button" : READY_BUTTON;
    await until(`"${name}" takes a click`, async () => {
      await pointAt(button(name));
      return reaches(control, "click", async () => {
        await page.mouse.down();
        await page.mouse.up();
      });
    });
  }

  /** Leaves the mouse on the seek bar, at this time of the file. */
  function hoverAt(seconds: number): Promise<void> {
    const track = page.locator("[data-orientation]", { has: slider }).first();
    return whileShown(async (options) => {
      const box = await track.boundingBox(options);
      assert.ok(box, "the seek bar is there");
      const x = (seconds / Number(await slider.getAttribute("aria-valuemax"))) * box.width;
      await track.hover({ ...options, position: { x, y: box.height / 2 } });
    });
  }

  /** Presses the seek bar at this time of the file, and keeps the mouse button down. */
  async function grabAt(seconds: number): Promise<void> {
    await until("the seek bar takes a press", async () => {
      await hoverAt(seconds);
      const isTaken = await reaches("[data-orientation]", "pointerdown", () => page.mouse.down());
      if (!isTaken) await page.mouse.up();
      return isTaken;
    });
  }

  return {
    button,
    wake,
    click,
    hoverAt,
    grabAt,
    play: () => click("Play"),
    pause: () => click("Pause"),
    setLoop: (isOn: boolean) => click(isOn ? "Enable loop" : "Disable loop"),

    /** Holds "Pause" down for half a second, and returns the frame that stood under the press. */
    async holdPause(by: "mouse" | "keyboard" = "mouse"): Promise<number> {
      const [event, press, release] =
        by === "mouse"
          ? (["pointerdown", () => page.mouse.down(), () => page.mouse.up()] as const)
          : (["keydown", () => page.keyboard.down("Space"), () => page.keyboard.up("Space")] as const);
      await until('"Pause" takes a press', async () => {
        await pointAt(button("Pause"));
        if (by === "keyboard") await button("Pause").focus();
        const isTaken = await reaches(READY_BUTTON, event, press);
        if (!isTaken) await release();
        return isTaken;
      });
      const [frame] = await Promise.all([restingFrame(page), pause(500)]);
      await release();
      return frame;
    },

    /** One step is a click; several are key presses in quick succession. */
    async step(direction: keyof typeof STEP_LABELS, count = 1): Promise<void> {
      if (count === 1) return click(STEP_LABELS[direction]);
      await pointAt(button(STEP_LABELS[direction]));
      await button(STEP_LABELS[direction]).focus();
      await Promise.all(Array.from({ length: count }, () => page.keyboard.press("Enter")));
    },

    /** Clicks the seek bar. It snaps to a tenth of a second. */
    async seek(seconds: number): Promise<void> {
      await grabAt(seconds);
      await page.mouse.up();
    },
  };
}
