import type { BrowserWindow, Rectangle } from "electron";
import { expect, test, vi } from "vitest";
import { Windows } from "../core/state";
import { collapseMainWindow } from "./collapseMainWindow";

/** The second screen, to the right of one that is 1920 wide. */
const workArea = { x: 1920, y: 25, width: 1440, height: 875 };
vi.mock("electron", () => ({ screen: { getDisplayMatching: () => ({ workArea }) } }));

test.each([
  ["away from the edge", 2000, 2000],
  ["at the right edge", 3000, 2640],
])("a narrow window %s widens within its screen, and narrows again where it was", (_where, x, widenedX) => {
  vi.spyOn(console, "log").mockReturnValue();
  let bounds: Rectangle = { x, y: 100, width: 360, height: 694 };
  const window = {
    isDestroyed: () => false,
    isFullScreen: () => false,
    getBounds: () => bounds,
    setBounds: (wanted: Rectangle) => {
      bounds = wanted;
    },
  };
  Windows.setMainWindow(window as unknown as BrowserWindow);

  collapseMainWindow(false);
  expect(bounds).toEqual({ x: widenedX, y: 100, width: 720, height: 694 });
  collapseMainWindow(true);
  expect(bounds).toEqual({ x, y: 100, width: 360, height: 694 });
});
