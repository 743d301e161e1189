// @vitest-environment jsdom
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { sharedStore } from "../../stores/sharedStore";
import { setWatermark } from "../../streaming/setWatermark";
import { watermarkTextAtom } from "../../streaming/store/streamingState";
import { useTextWatermark } from "./useTextWatermark";
import { nearestPlacement } from "./watermarkPlacements";

let root: Root;
let form: ReturnType<typeof useTextWatermark>;
let texts: string[];
let stopListening: () => void;

function Probe() {
  form = useTextWatermark();
  return null;
}

beforeEach(() => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.useFakeTimers();
  setWatermark("");
  texts = [];
  stopListening = sharedStore.sub(watermarkTextAtom, () => texts.push(sharedStore.get(watermarkTextAtom)));
  root = createRoot(document.createElement("div"));
  act(() => root.render(<Probe />));
});
afterEach(() => {
  stopListening();
  act(() => root.unmount());
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

function type(...typed: string[]) {
  for (const text of typed) {
    act(() => form.type(text));
    vi.advanceTimersByTime(300);
  }
}

it("shows a typed text once, after the last key or when the form closes", () => {
  type("Unseen");
  act(() => form.switchTo(true));
  type("A", "An", "Ann");
  act(() => vi.advanceTimersByTime(100));
  type("Anna");
  act(() => root.render(null));
  expect(texts).toEqual(["Unseen", "Ann", "Anna"]);
  vi.advanceTimersByTime(1000);
  expect(texts).toHaveLength(3);
});

it("keeps what is being typed when the placement changes first", () => {
  act(() => form.switchTo(true));
  type("Ann");
  act(() => form.place(nearestPlacement({ x: 0, y: 0 })));
  expect(texts).toEqual(["Ann"]);
});

it("turns off with the watermark, but not by an emptied field", () => {
  act(() => form.switchTo(true));
  type("Ann");
  act(() => vi.advanceTimersByTime(100));
  type("");
  act(() => vi.advanceTimersByTime(100));
  expect(form.isOn).toBe(true);
  type("Ann");
  act(() => vi.advanceTimersByTime(100));
  act(() => sharedStore.set(watermarkTextAtom, ""));
  expect([form.isOn, form.text]).toEqual([false, "Ann"]);
});

it.each([
  [0.2, 0.2, "tl"],
  [0.5, 0.5, "t"],
  [0.5, 0.85, "b"],
  [Number.NaN, 0.1, "b"],
])("finds the placement of %d, %d", (x, y, key) => {
  expect(nearestPlacement({ x, y }).key).toBe(key);
});
