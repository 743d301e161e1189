// @vitest-environment jsdom
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { useScrub } from "./useScrub";

let root: Root;
let scrub: ReturnType<typeof useScrub>;
let sought: number[];

function Probe(props: { currentTime: number; isLooping: boolean; isPlaying: boolean }) {
  scrub = useScrub({ ...props, duration: 60, onSeek: (seconds) => sought.push(seconds) });
  return null;
}

const playAt = (currentTime: number, isLooping = false, isPlaying = true) =>
  act(() => root.render(<Probe currentTime={currentTime} isLooping={isLooping} isPlaying={isPlaying} />));

beforeEach(() => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.useFakeTimers();
  sought = [];
  root = createRoot(document.createElement("div"));
  playAt(5);
});
afterEach(() => {
  act(() => root.unmount());
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it("seeks once when the thumb is held still, and once when it is let go", () => {
  act(() => scrub.drag(20));
  vi.advanceTimersByTime(900);
  act(() => scrub.drag(30));
  vi.advanceTimersByTime(999);
  expect(sought).toEqual([]);
  vi.advanceTimersByTime(5000);
  expect(sought).toEqual([30]);
  act(() => scrub.release(31));
  vi.advanceTimersByTime(5000);
  expect(sought).toEqual([30, 31]);
});

it("shows where the thumb was let go until the player is there", () => {
  act(() => scrub.release(30.8));
  playAt(5.2);
  expect(scrub.position).toBe(30.8);
  playAt(29.9);
  expect(scrub.position).toBe(30.8);
  playAt(30.5);
  expect(scrub.position).toBe(30.5);
});

it("follows a player that stands on the frame just before the position", () => {
  act(() => scrub.release(30));
  playAt(29.99);
  playAt(29.95);
  expect(scrub.position).toBe(29.95);
});

it("leads a paused player to the last frame", () => {
  playAt(5, false, false);
  act(() => scrub.release(60));
  expect(sought[0]).toBeCloseTo(59.99, 2);
});

it("leaves the last second out while playing, and follows the player from there", () => {
  act(() => scrub.release(60));
  expect(sought).toEqual([59]);
  playAt(59);
  playAt(59.4);
  expect(scrub.position).toBe(59.4);
});

it("follows a loop that wrapped while it was waiting", () => {
  playAt(50, true);
  act(() => scrub.release(59.8));
  playAt(0.4, true);
  expect(scrub.position).toBe(0.4);
});

it("forgets a pending seek when the bar goes", () => {
  act(() => scrub.drag(20));
  act(() => root.render(null));
  vi.advanceTimersByTime(5000);
  expect(sought).toEqual([]);
});
