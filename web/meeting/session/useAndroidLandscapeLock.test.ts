// @vitest-environment jsdom
import { expect, test } from "vitest";
import { lockedHeightPx } from "./useAndroidLandscapeLock";

const phone = {
  userAgent: "Mozilla/5.0 (Linux; Android 14) Chrome/120",
  orientationType: "landscape-primary",
  innerWidth: 800,
  innerHeight: 760,
  screenWidth: 412,
  screenHeight: 915,
};
test.each([
  ["a phone on its side", { visibleHeight: 331.6 }, 332],
  ["a nearly square window without a visible height", {}, 368],
  ["a wide window without a visible height", { innerHeight: 360 }, 360],
  ["a phone with its keyboard open", { innerHeight: 360, visibleHeight: 120, isTyping: true }, 360],
  ["a phone held upright", { orientationType: "portrait-primary" }, null],
  ["a computer", { userAgent: "Mozilla/5.0 (X11; Linux x86_64)" }, null],
])("%s is held at %s px", (_name, view, height) => {
  expect(lockedHeightPx({ ...phone, ...view })).toBe(height);
});
