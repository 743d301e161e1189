// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import type { Own } from "../../publishing/ownPresentation";
import { ownShareAtom } from "../../publishing/whip/screenshareState";
import { sharedStore } from "../../stores/sharedStore";
import { hideFromCapturedScreen } from "./hideFromCapturedScreen";

const shareOf = (displaySurface: string) =>
  ({
    source: { capture: { getVideoTracks: () => [{ getSettings: () => ({ displaySurface }) }] } },
  }) as unknown as Own;

it("hides the console until viewers see the window that takes the screen's place", () => {
  const setContentProtection = vi.fn();
  vi.stubGlobal("desktopAPI", { setContentProtection });
  const end = hideFromCapturedScreen();
  const [screen, appWindow] = [shareOf("monitor"), shareOf("window")];
  sharedStore.set(ownShareAtom, { first: screen, latest: screen });
  sharedStore.set(ownShareAtom, { first: screen, latest: appWindow });
  expect(setContentProtection).toHaveBeenLastCalledWith(true);
  sharedStore.set(ownShareAtom, { first: appWindow, latest: appWindow });
  expect(setContentProtection).toHaveBeenLastCalledWith(false);
  end();
});
