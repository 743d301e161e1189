// @vitest-environment jsdom
import { expect, it } from "vitest";
import { keepInPage } from "./keepInPage";

it("a view that Safari opens by itself is left at once, until the text is gone", () => {
  const modes: string[] = [];
  const video = Object.assign(document.createElement("video"), {
    webkitPresentationMode: "inline",
    webkitSetPresentationMode: (mode: string) => void modes.push(mode),
  });
  const open = (mode: string) => {
    video.webkitPresentationMode = mode;
    video.dispatchEvent(new Event("webkitpresentationmodechanged"));
  };
  const end = keepInPage(video);
  open("inline");
  expect(modes).toEqual([]);
  open("picture-in-picture");
  open("fullscreen");
  end();
  open("picture-in-picture");
  expect(modes).toEqual(["inline", "inline"]);
  // Its media source opens only while the element can't be cast, and another component may show the element by now.
  expect([video.disableRemotePlayback, video.disablePictureInPicture]).toEqual([true, true]);
});
