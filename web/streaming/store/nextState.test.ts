import { describe, expect, it, test } from "vitest";
import type { EngineSourceVideo } from "../../../src/shared/streamingStatus";
import type { SelectedSource } from "../../stores/selectedSource";
import { nextSelection } from "./nextState";

describe("the selection after an engine status", () => {
  const window7: SelectedSource = { type: "window", windowId: 7, windowTitle: "Reel 3", icon: "i" };
  const screen: SelectedSource = { type: "screen", displayId: 1 };
  const file: SelectedSource = { type: "file", filePath: "/a.mov" };
  const dam: SelectedSource = { type: "dam", damFile: { assetId: "a", name: "a", damType: "local" } };
  const scene: SelectedSource = { type: "miris", mirisAssetUuid: "m" };
  const none: EngineSourceVideo = { type: "none" };

  test.each<[rule: string, from: SelectedSource | null, video: EngineSourceVideo | null, to: unknown]>([
    ["an engine without a source takes a screen away", screen, none, null],
    ["an engine's source without a type counts as none", screen, {}, null],
    ["an engine without a source leaves a file that has yet to be opened", file, none, file],
    ["an engine without a source leaves a buffered file, which it doesn't show", dam, none, dam],
    ["an engine without a source leaves a 3D scene", scene, none, scene],
    ["a source that is gone altogether takes a file too", file, null, null],
    ["a source that is gone altogether leaves a buffered file", dam, null, dam],
    [
      "a source that is gone altogether leaves this page's screenshare",
      { type: "screenshare" },
      null,
      { type: "screenshare" },
    ],
    [
      "the engine's source is the selection",
      null,
      { type: "window", windowId: 9 },
      { type: "window", windowId: 9 },
    ],
    [
      "a new window keeps the texts until they are replaced",
      window7,
      { type: "window", windowId: 9 },
      { ...window7, windowId: 9 },
    ],
    [
      "a screen has no window's number",
      window7,
      { type: "screen", displayId: 2 },
      { type: "screen", displayId: 2, windowTitle: "Reel 3", icon: "i" },
    ],
    ["a buffered file wins over what is captured", dam, { type: "window", windowId: 9 }, dam],
    ["the file chosen last wins over the one still open", file, { type: "file", filePath: "/b.mov" }, file],
  ])("%s", (_rule, from, video, to) => {
    const source = video && { video };
    expect(nextSelection(from, { source }, { modeSwitch: false, hdrReinit: false })).toEqual(to);
  });

  it("stays the same object when the engine shows it, and while this page changes the source", () => {
    const idle = { modeSwitch: false, hdrReinit: false };
    expect(nextSelection(window7, { source: { video: { type: "window", windowId: 7 } } }, idle)).toBe(
      window7,
    );
    const empty = { source: { video: none } };
    expect(nextSelection(screen, empty, { ...idle, modeSwitch: true })).toBe(screen);
    expect(nextSelection(screen, empty, { ...idle, hdrReinit: true })).toBe(screen);
    expect(nextSelection(screen, { source: null }, { ...idle, modeSwitch: true })).toBe(screen);
  });
});
