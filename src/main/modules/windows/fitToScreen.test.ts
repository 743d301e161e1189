import { EventEmitter } from "node:events";
import type { BrowserWindow, Rectangle } from "electron";
import { expect, test, vi } from "vitest";
import { keepFittedToScreen } from "./fitToScreen";

const { screen } = vi.hoisted(() => ({ screen: { workArea: {}, emit: (_event: string) => {} } }));
vi.mock("electron", async () => {
  const events = new (await import("node:events")).EventEmitter();
  screen.emit = (event) => events.emit(event);
  return { screen: Object.assign(events, { getDisplayMatching: () => screen }) };
});

const MONITOR = { x: 0, y: 25, width: 2560, height: 1415 };
/** With large text, and the Dock at its bottom. */
const LAPTOP = { x: 0, y: 25, width: 1024, height: 580 };

test("the window is never higher than its screen", () => {
  let bounds: Rectangle = { x: 100, y: 500, width: 720, height: 694 };
  const window = Object.assign(new EventEmitter(), {
    isFullScreen: () => false,
    getBounds: () => bounds,
    setBounds: (wanted: Rectangle) => {
      bounds = wanted;
    },
  });
  screen.workArea = MONITOR;
  keepFittedToScreen(window as unknown as BrowserWindow);
  expect(bounds).toEqual({ x: 100, y: 500, width: 720, height: 694 });

  screen.workArea = LAPTOP;
  screen.emit("display-removed");
  expect(bounds, "the monitor is unplugged").toEqual({ x: 100, y: 25, width: 720, height: 580 });

  screen.workArea = MONITOR;
  window.emit("moved");
  expect(bounds, "dragged to a monitor").toEqual({ x: 100, y: 25, width: 720, height: 694 });
});
