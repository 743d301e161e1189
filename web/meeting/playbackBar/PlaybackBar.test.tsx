// @vitest-environment jsdom
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { installPressTracking } from "../../playback/sync/playbackPress";
import { meetingRoleAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { type PlaybackActivityAction, playbackActivityItemsAtom } from "./activityFeed";
import { PlaybackBar } from "./PlaybackBar";
import { PRESS_SETTLE_MS } from "./pressGuard";

const player = vi.hoisted(() => ({
  isHeld: false,
  isPlaying: true,
  isLooping: false,
  isBusy: false,
  fileKey: "a",
  sent: [] as string[],
}));

vi.mock("../session/useMeetingIdentity", () => ({ useMeetingIdentity: () => ({ isGuest: false }) }));
vi.mock("./useTransport", () => ({
  useTransport: () => ({
    ...player,
    loop: () => player.sent.push("loop"),
    play: () => player.sent.push("play"),
    pause: () => player.sent.push("pause"),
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
  act(() => root.render(<PlaybackBar activeClient={null} videoPlayerRef={{ current: null }} />));
/** Somebody else's action reaches this page, with its name. */
function turnByOther(action: PlaybackActivityAction, change: Partial<typeof player>) {
  const item = { id: "1", actorId: "other", actorName: "Noel", action };
  Object.assign(player, change);
  sharedStore.set(playbackActivityItemsAtom, [item]);
  render();
}
/** The button that plays and pauses. */
const fire = (event: Event) =>
  document.querySelector("[aria-label=Pause], [aria-label=Play]")?.dispatchEvent(event);

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  installPressTracking(document);
  Object.assign(player, { isPlaying: true, isLooping: false, isBusy: false, fileKey: "a", sent: [] });
  sharedStore.set(playbackActivityItemsAtom, []);
  sharedStore.set(meetingRoleAtom, "admin");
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
  player.isPlaying = action === "pause";
  render();
  fire(new KeyboardEvent("keydown", { key: " ", bubbles: true }));
  player.isPlaying = action === "play";
  render();
  fire(new MouseEvent("click", { bubbles: true }));
  expect(player.sent).toEqual([action]);
});

test("a click without a press does what the button says, whatever was pressed there before", () => {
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

const PRESS = { key: " ", bubbles: true };
function press(label = "Pause, Play") {
  const selector = label
    .split(", ")
    .map((name) => `[aria-label="${name}"]`)
    .join();
  const button = document.querySelector(selector);
  for (const event of [
    new KeyboardEvent("keydown", PRESS),
    new KeyboardEvent("keyup", PRESS),
    new MouseEvent("click", PRESS),
  ]) {
    act(() => void button?.dispatchEvent(event));
  }
}

test.each<[PlaybackActivityAction, Partial<typeof player>, Partial<typeof player>, string, string]>([
  ["pause", { isPlaying: true }, { isPlaying: false }, "Play", "play"],
  ["forward", { isPlaying: true }, { isPlaying: false }, "Play", "play"],
  ["play", { isPlaying: false }, { isPlaying: true }, "Pause", "pause"],
  ["loop", { isLooping: false }, { isLooping: true }, "Disable loop", "loop"],
])("a press half a second after somebody else's %s doesn't undo it, a later one does", (...row) => {
  const [action, before, after, label, command] = row;
  Object.assign(player, before);
  render();
  vi.advanceTimersByTime(5000);
  turnByOther(action, after);
  vi.advanceTimersByTime(500);
  press(label);
  expect(player.sent).toEqual([]);
  vi.advanceTimersByTime(300);
  press(label);
  expect(player.sent).toEqual([command]);
});

test("a film that has just ended starts over at once, also after somebody else's play", () => {
  player.isPlaying = false;
  render();
  turnByOther("play", { isPlaying: true });
  vi.advanceTimersByTime(3000);
  player.isPlaying = false;
  render();
  press();
  expect(player.sent).toEqual(["play"]);
});

test.each([
  ["starts with its first picture", () => {}, ["play"]],
  ["stays paused if the next film is chosen first", () => Object.assign(player, { fileKey: "b" }), []],
  ["isn't told again if it plays already", () => Object.assign(player, { isPlaying: true }), []],
  [
    "stays paused if somebody has played and paused it meanwhile",
    () => {
      player.isPlaying = true;
      render();
      player.isPlaying = false;
    },
    [],
  ],
])("a film whose Play was pressed while it was loading %s", (_rule, meanwhile, sent) => {
  Object.assign(player, { isPlaying: false, isBusy: true });
  render();
  press();
  press();
  expect(player.sent).toEqual([]);
  meanwhile();
  render();
  player.isBusy = false;
  render();
  expect(player.sent).toEqual(sent);
});

test("a film whose loop was switched on while it was loading loops as soon as it can", () => {
  player.isBusy = true;
  render();
  press("Enable loop");
  press("Enable loop");
  expect(player.sent).toEqual([]);
  player.isBusy = false;
  render();
  expect(player.sent).toEqual(["loop"]);
});
