// @vitest-environment jsdom
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { installPressTracking } from "../../playback/sync/playbackPress";
import { PlaybackBar } from "./PlaybackBar";
import { PRESS_SETTLE_MS } from "./pressGuard";

const player = vi.hoisted(() => ({ isHeld: false, isPlaying: true, sent: [] as string[] }));

vi.mock("../session/useMeetingIdentity", () => ({ useMeetingIdentity: () => ({ isGuest: false }) }));
vi.mock("./useTransport", () => ({
  useTransport: () => ({
    isPlaying: player.isPlaying,
    play: () => player.sent.push("play"),
    pause: () => player.sent.push("pause"),
    readTime: () => ({ position: 0, duration: 60 }),
    hold() {
      if (player.isHeld) return undefined;
      player.isHeld = true;
      return () => {
        player.isHeld = false;
      };
    },
  }),
}));

let root: Root;
const render = () =>
  act(() =>
    root.render(
      <PlaybackBar activeClient={null} videoPlayerRef={{ current: null }} lacksPlaybackControl={false} />,
    ),
  );
/** The button that plays and pauses. */
const fire = (event: Event) =>
  document.querySelector("[aria-label=Pause], [aria-label=Play]")?.dispatchEvent(event);

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  installPressTracking(document);
  root = createRoot(document.body.appendChild(document.createElement("div")));
  render();
});
afterEach(() => {
  act(() => root.unmount());
  vi.useRealTimers();
});

test("two overlapping presses that end without a click don't leave the picture frozen", () => {
  for (const type of ["keydown", "keyup", "keydown", "keyup"]) {
    fire(new KeyboardEvent(type, { key: " ", bubbles: true }));
  }
  expect(player.isHeld).toBe(true);
  vi.advanceTimersByTime(PRESS_SETTLE_MS);
  expect(player.isHeld).toBe(false);
});

test.each(["pause", "play"] as const)("two participants who %s together don't undo each other", (action) => {
  player.sent = [];
  player.isPlaying = action === "pause";
  render();
  fire(new KeyboardEvent("keydown", { key: " ", bubbles: true }));
  player.isPlaying = action === "play";
  render();
  fire(new MouseEvent("click", { bubbles: true }));
  expect(player.sent).toEqual([action]);
});

test("a click without a press does what the button says, whatever was pressed there before", () => {
  player.sent = [];
  player.isPlaying = false;
  render();
  fire(new KeyboardEvent("keydown", { key: " ", bubbles: true }));
  fire(new KeyboardEvent("keyup", { key: " ", bubbles: true }));
  vi.advanceTimersByTime(2000);
  player.isPlaying = true;
  render();
  fire(new MouseEvent("click", { bubbles: true }));
  expect(player.sent).toEqual(["pause"]);
});
