// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, onTestFinished, vi } from "vitest";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import { shareAudioAtom } from "../../stores/consoleState";
import { sharedStore } from "../../stores/sharedStore";
import { bufferedScreenshareLabelAtom } from "../screenshare/pickScreenshare";
import { DisplayMediaPickDialog } from "./DisplayMediaPickDialog";

/** The dialog with a screen to pick. `open` are the system's windows. */
async function showDialog() {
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
  return { open, selectDisplayMediaSource, ask: (id: number) => act(async () => request({}, id)) };
}

it("offers the sound as it is shared, and leaves that to what is live until the pick is presented", async () => {
  const { ask, selectDisplayMediaSource } = await showDialog();
  onTestFinished(() => sharedStore.set(shareAudioAtom, true));
  const press = (selector: string) => act(async () => document.querySelector<HTMLElement>(selector)?.click());
  const pressNamed = (name: string) =>
    act(async () =>
      [...document.querySelectorAll("button")].find((one) => one.textContent === name)?.click(),
    );
  await ask(0);
  await press("[role=switch]");
  await pressNamed("Cancel");
  selectDisplayMediaSource.mockClear();
  for (const id of [1, 2]) {
    await ask(id);
    if (id === 1) await press("[role=switch]");
    await press("[aria-pressed]");
    await pressNamed("Select");
    expect(sharedStore.get(shareAudioAtom), "viewers still hear what is live").toBe(id === 1);
    expect(sharedStore.get(bufferedScreenshareLabelAtom)).toMatchObject({ isAudioShared: false });
    sharedStore.set(shareAudioAtom, false);
  }
  expect(selectDisplayMediaSource.mock.calls).toEqual([
    ["screen:0:0", false, 1],
    ["screen:0:0", false, 2],
  ]);
});

it("shows windows that are opened meanwhile, and closes when the desktop app takes no choice any more", async () => {
  const { open, ask, selectDisplayMediaSource } = await showDialog();
  const isOpen = () => document.querySelector("[role=dialog]") !== null;

  await ask(1);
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
