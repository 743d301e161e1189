// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { heldRoomAtom } from "../../stores/activityState";
import { type SelectedSource, selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { playbackStateAtom } from "../../streaming/store/streamingState";
import { stubResizeObserver } from "../../ui/testResizeObserver";
import { VideoPreview } from "./VideoPreview";

it("shows where the next film stands, also when the last one never reached the position sought", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  stubResizeObserver();
  sharedStore.set(playbackStateAtom, { currentTime: 0, duration: 60 });
  sharedStore.set(selectedSourceAtom, { type: "file", filePath: "/films/a.mov" });
  const host = document.createElement("div");
  const root = createRoot(host);
  await act(async () => root.render(<VideoPreview onFileDrop={() => {}} />));
  const position = () => host.querySelector("[role=slider]")?.getAttribute("aria-valuenow");
  const end = new KeyboardEvent("keydown", { key: "End", bubbles: true });
  act(() => void host.querySelector("[role=slider]")?.dispatchEvent(end));
  expect(Math.round(Number(position()))).toBe(60);
  await act(async () => sharedStore.set(selectedSourceAtom, { type: "file", filePath: "/films/b.mov" }));
  expect(position()).toBe("0");
  await act(async () => root.unmount());
  vi.unstubAllGlobals();
});

it.each<[SelectedSource, boolean]>([
  [{ type: "file", filePath: "/films/a.mov" }, false],
  [{ type: "window", windowId: 7 }, true],
])("plays %o before the start, a window without its sound", async (source, isMuted) => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  stubResizeObserver();
  sharedStore.set(selectedSourceAtom, source);
  const host = document.createElement("div");
  const root = createRoot(host);
  await act(async () => root.render(<VideoPreview onFileDrop={() => {}} />));
  expect(host.querySelector("video")?.muted).toBe(isMuted);
  await act(async () => root.unmount());
  vi.unstubAllGlobals();
});

it.each<[SelectedSource, string[]]>([
  [{ type: "premiere" }, []],
  [{ type: "window", windowId: 7 }, ["Share with no audio"]],
])("says nothing else than what viewers hear of %o", async (source, expected) => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  stubResizeObserver();
  sharedStore.set(heldRoomAtom, { roomId: "1", pipeline: "engine", source });
  const host = document.createElement("div");
  const root = createRoot(host);
  await act(async () => root.render(<VideoPreview onFileDrop={() => {}} />));
  const labels = [...host.querySelectorAll("button")].map(
    (button) => button.getAttribute("aria-label") ?? "",
  );
  expect(labels.filter((label) => /mute|audio/i.test(label))).toEqual(expected);
  await act(async () => root.unmount());
  sharedStore.set(heldRoomAtom, null);
  vi.unstubAllGlobals();
});
