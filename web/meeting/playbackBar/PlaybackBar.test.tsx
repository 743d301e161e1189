// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { PlaybackBar } from "./PlaybackBar";
import { PRESS_SETTLE_MS } from "./pressGuard";

const player = vi.hoisted(() => ({ isHeld: false }));

vi.mock("../session/useMeetingIdentity", () => ({ useMeetingIdentity: () => ({ isGuest: false }) }));
vi.mock("./useTransport", () => ({
  useTransport: () => ({
    isPlaying: true,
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

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("two overlapping presses that end without a click don't leave the picture frozen", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  act(() =>
    root.render(
      <PlaybackBar activeClient={null} videoPlayerRef={{ current: null }} lacksPlaybackControl={false} />,
    ),
  );
  const space = (type: string) =>
    host
      .querySelector("[aria-label=Pause]")
      ?.dispatchEvent(new KeyboardEvent(type, { key: " ", bubbles: true }));
  for (const type of ["keydown", "keyup", "keydown", "keyup"]) space(type);
  expect(player.isHeld).toBe(true);
  vi.advanceTimersByTime(PRESS_SETTLE_MS);
  expect(player.isHeld).toBe(false);
  act(() => root.unmount());
});
