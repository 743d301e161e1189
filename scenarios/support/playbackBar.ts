import type { Locator, Page } from "playwright-core";
import { assert, pause, until } from "./expect";
import { restingFrame } from "./restingFrame";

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
   * A player that starts to buffer disables the buttons, also under the mouse: then it is clicked again. Only "Play" is
   * remembered until the player is ready.
   */
  async function click(name: string): Promise<void> {
    await until(`"${name}" takes a click`, async () => {
      await pointAt(button(name));
      const outcome = await page.evaluateHandle(() => {
        const click = { isTaken: false };
        const note = ({ target }: Event) => {
          click.isTaken = (target as Element).closest("button:not([aria-disabled])") !== null;
        };
        window.addEventListener("click", note, { capture: true, once: true });
        return click;
      });
      await page.mouse.down();
      await page.mouse.up();
      return name === "Play" || (await outcome.jsonValue()).isTaken;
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

  return {
    button,
    wake,
    click,
    hoverAt,
    play: () => click("Play"),
    pause: () => click("Pause"),
    setLoop: (isOn: boolean) => click(isOn ? "Enable loop" : "Disable loop"),

    /** Holds "Pause" down for half a second, and returns the frame that stood under the press. */
    async holdPause(by: "mouse" | "keyboard" = "mouse"): Promise<number> {
      await pointAt(button("Pause"));
      if (by === "keyboard") await button("Pause").focus();
      await (by === "mouse" ? page.mouse.down() : page.keyboard.down("Space"));
      const [frame] = await Promise.all([restingFrame(page), pause(500)]);
      await (by === "mouse" ? page.mouse.up() : page.keyboard.up("Space"));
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
      await hoverAt(seconds);
      await page.mouse.down();
      await page.mouse.up();
    },
  };
}
