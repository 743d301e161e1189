// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { useOverlayAutoHide } from "./useOverlayAutoHide";

function Probe({ isPanelOpen = false }) {
  return useOverlayAutoHide(isPanelOpen).showOverlay ? "shown" : "hidden";
}

it("goes after three quiet seconds, and never while a panel is open", () => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.createElement("div");
  const root = createRoot(host);
  const seen: (string | null)[] = [];
  const after = (ms: number) => {
    act(() => vi.advanceTimersByTime(ms));
    seen.push(host.textContent);
  };
  const sign = (type: string) => act(() => window.dispatchEvent(new Event(type)));
  const move = () => sign("mousemove");

  act(() => root.render(<Probe />));
  after(2000);
  move();
  after(2000);
  after(1000);
  sign("keydown");
  after(0);
  expect(seen.splice(0)).toEqual(["shown", "shown", "hidden", "shown"]);

  act(() => window.dispatchEvent(new MouseEvent("pointerdown", { buttons: 1 })));
  after(60_000);
  sign("pointerup");
  after(3000);
  expect(seen.splice(0), "a press keeps it").toEqual(["shown", "hidden"]);

  const button = document.body.appendChild(document.createElement("button"));
  const press = (key: string) => act(() => window.dispatchEvent(new KeyboardEvent("keydown", { key })));
  button.focus();
  press(" ");
  after(3000);
  press("Tab");
  after(60_000);
  move();
  after(3000);
  expect(seen.splice(0), "moving by keyboard keeps it, until the pointer moves").toEqual([
    "hidden",
    "shown",
    "hidden",
  ]);
  button.remove();

  act(() => root.render(<Probe isPanelOpen />));
  move();
  after(60_000);
  act(() => root.render(<Probe />));
  // The time ran out while the panel was open: the next sign starts it again.
  after(60_000);
  move();
  after(3000);
  expect(seen).toEqual(["shown", "shown", "hidden"]);
  act(() => root.unmount());
});
