// @vitest-environment jsdom
import { expect, it } from "vitest";
import { playMedia } from "./playMedia";

it("plays silently what the browser refuses to play with sound, until the viewer's next gesture", async () => {
  const video = document.createElement("video");
  video.play = async () => {
    if (!video.muted) throw new DOMException("", "NotAllowedError");
  };
  await playMedia(video);
  expect(video.muted).toBe(true);
  window.dispatchEvent(new Event("keydown"));
  expect(video.muted).toBe(false);
});
