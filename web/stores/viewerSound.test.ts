// @vitest-environment jsdom
import { beforeEach, expect, test } from "vitest";
import { sharedStore } from "./sharedStore";
import { isEchoMutedAtom, mutedAtom, playMedia } from "./viewerSound";

const gesture = (type: string, target: EventTarget = document.body) =>
  target.dispatchEvent(new Event(type, { bubbles: true }));

/** A new element of a viewer who listens, in a browser that first asks for a gesture. */
async function playRefused(): Promise<HTMLVideoElement> {
  sharedStore.set(mutedAtom, false);
  const video = document.createElement("video");
  video.play = async () => {
    if (!video.muted) throw new DOMException("", "NotAllowedError");
  };
  await playMedia(video);
  expect([video.muted, sharedStore.get(mutedAtom)]).toEqual([true, true]);
  return video;
}

beforeEach(async () => void (await playRefused()));

test.each(["click", "touchend", "keydown"])("a %s brings back the sound that was refused", (type) => {
  gesture("pointerdown");
  expect(sharedStore.get(mutedAtom)).toBe(true);
  gesture(type);
  expect(sharedStore.get(mutedAtom)).toBe(false);
});

test("a key on a button leaves the sound to the button's click", () => {
  const button = document.body.appendChild(document.createElement("button"));
  gesture("keydown", button);
  expect(sharedStore.get(mutedAtom)).toBe(true);
  gesture("click", button);
  expect(sharedStore.get(mutedAtom)).toBe(false);
});

test("who has pressed Mute since hears nothing", () => {
  sharedStore.set(mutedAtom, true);
  gesture("click");
  expect(sharedStore.get(mutedAtom)).toBe(true);
});

test("one's own window is silent until one unmutes it; the next film is heard again", () => {
  gesture("click");
  for (const [isOwnWindow, isMuted] of [
    [true, true],
    [false, false],
  ]) {
    sharedStore.set(isEchoMutedAtom, isOwnWindow === true);
    expect(sharedStore.get(mutedAtom)).toBe(isMuted);
  }
  sharedStore.set(isEchoMutedAtom, true);
  sharedStore.set(mutedAtom, false);
  expect(sharedStore.get(mutedAtom)).toBe(false);
});
