// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, onTestFinished, vi } from "vitest";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import { DisplayMediaPickDialog } from "./DisplayMediaPickDialog";

it("shows windows that are opened meanwhile, and closes when the desktop app takes no choice any more", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  let request = (_delivery: unknown, _requestId: number) => {};
  const selectDisplayMediaSource = vi.fn();
  const open = [{ id: "screen:0:0", name: "Screen" }];
  window.desktopAPI = {
    on: (_event: string, listener: typeof request) => {
      request = listener;
    },
    removeListener: () => {},
    getSourcesWithThumbnails: async () => [...open],
    selectDisplayMediaSource,
  } as unknown as DesktopApi;
  const root = createRoot(document.createElement("div"));
  await act(async () => root.render(<DisplayMediaPickDialog />));
  onTestFinished(() => {
    act(() => root.unmount());
    delete window.desktopAPI;
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });
  const isOpen = () => document.querySelector("[role=dialog]") !== null;

  await act(async () => request({}, 1));
  open.push({ id: "window:7:0", name: "Grading" });
  await act(async () => window.dispatchEvent(new Event("focus")));
  const tiles = () =>
    [...document.querySelectorAll<HTMLButtonElement>("[aria-pressed]")].map(
      ({ title, disabled }) => `${title}${disabled ? " (closed)" : ""}`,
    );
  expect(tiles()).toEqual(["Entire screen", "Grading"]);
  // Systems list the window first that was used last.
  open.splice(1, 1, { id: "window:9:0", name: "Mail" }, { id: "window:8:0", name: "Notes" });
  await act(async () => window.dispatchEvent(new Event("focus")));
  expect(tiles()).toEqual(["Entire screen", "Grading (closed)", "Mail", "Notes"]);
  const listed = open.splice(0);
  await act(async () => window.dispatchEvent(new Event("focus")));
  expect(tiles(), "after a failed listing").toHaveLength(4);
  open.push(...listed.reverse(), { id: "window:7:0", name: "Grading" });
  await act(async () => window.dispatchEvent(new Event("focus")));
  expect(tiles()).toEqual(["Entire screen", "Grading", "Mail", "Notes"]);
  await act(() => vi.advanceTimersByTimeAsync(59_000));
  expect(isOpen()).toBe(true);
  await act(() => vi.advanceTimersByTimeAsync(1_000));
  expect(isOpen()).toBe(false);
  expect(selectDisplayMediaSource.mock.calls).toEqual([[null, false, 1]]);
});
