// @vitest-environment jsdom
import { act } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { useOverlayAutoHide } from "./useOverlayAutoHide";

const host = document.createElement("div");
let root: Root;

function Probe({ isPanelOpen = false }) {
  return useOverlayAutoHide(isPanelOpen).phase;
}

const show = (isPanelOpen = false) => act(() => root.render(<Probe isPanelOpen={isPanelOpen} />));

const dispatch = (event: Event) => act(() => document.body.dispatchEvent(event));
const pointer = (pointerType: string) => (type: string, buttons: number) =>
  dispatch(new PointerEvent(type, { pointerType, buttons, pointerId: 1, bubbles: true }));
const [mouse, finger] = [pointer("mouse"), pointer("touch")];
const press = (key: string) => dispatch(new KeyboardEvent("keydown", { key, bubbles: true }));
const click = () => dispatch(new MouseEvent("click", { bubbles: true }));

/** The phase after some time without a sign of use. */
function after(ms: number) {
  act(() => vi.advanceTimersByTime(ms));
  return host.textContent;
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  root = createRoot(host);
  show();
});
afterEach(() => {
  act(() => root.unmount());
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it("hides the controls after three quiet seconds", () => {
  expect(after(2000)).toBe("shown");
  mouse("pointermove", 0);
  expect(after(2999)).toBe("shown");
  expect(after(1)).toBe("hidden");
  press("a");
  expect(after(0)).toBe("shown");
});

it("keeps them while a panel is open, and then until the next sign has grown old", () => {
  show(true);
  mouse("pointermove", 0);
  expect(after(60_000)).toBe("shown");
  show(false);
  expect(after(60_000)).toBe("shown");
  mouse("pointermove", 0);
  expect(after(3000)).toBe("hidden");
});

it.each([
  ["mouse button", mouse],
  ["finger", finger],
])("keeps them while a %s is held down", (_name, hand) => {
  hand("pointerdown", 1);
  // Browsers report a touch twice.
  dispatch(new Event("touchmove", { bubbles: true }));
  expect(after(60_000)).toBe("shown");
  hand("pointerup", 0);
  expect(after(3000)).toBe("hidden");
});

it("keeps them for whoever moves by keyboard, until the pointer is used", () => {
  const button = document.body.appendChild(document.createElement("button"));
  button.focus();
  press(" ");
  expect(after(3000)).toBe("hidden");
  press("Tab");
  expect(after(60_000)).toBe("shown");
  press("Escape");
  expect([after(0), document.activeElement], "the focus stays").toEqual(["hidden", button]);
  press("ArrowRight");
  expect(after(60_000)).toBe("shown");
  mouse("pointermove", 0);
  expect(after(3000)).toBe("hidden");
  button.remove();
});

it("leaves an Escape that closes something else to that", () => {
  show(true);
  press("Escape");
  expect(after(0), "a panel").toBe("shown");
  show();
  const closeMenu = (event: Event) => event.preventDefault();
  document.addEventListener("keydown", closeMenu, { once: true, capture: true });
  dispatch(new KeyboardEvent("keydown", { key: "Escape", bubbles: true, cancelable: true }));
  expect(after(0), "a menu").toBe("shown");
});

it("takes presses only after the touch that brought them back", () => {
  const wake = () => {
    expect(after(3000)).toBe("hidden");
    finger("pointerdown", 1);
    expect(after(2000)).toBe("waking");
    finger("pointerup", 0);
  };
  wake();
  click();
  expect(after(0)).toBe("shown");

  wake();
  expect(after(799), "the click may still come").toBe("waking");
  expect(after(1)).toBe("shown");

  wake();
  const touchEnd = new Event("touchend", { bubbles: true, cancelable: true });
  touchEnd.preventDefault();
  dispatch(touchEnd);
  expect(after(0), "it has pressed something else").toBe("shown");

  wake();
  finger("pointerdown", 1);
  expect(after(0), "the next touch").toBe("shown");
  finger("pointerup", 0);

  wake();
  press("Tab");
  expect(after(0), "a key").toBe("shown");
  mouse("pointermove", 0);

  expect(after(3000)).toBe("hidden");
  mouse("pointerdown", 1);
  expect(after(0), "the mouse").toBe("shown");
});

it("lets a mouse that rests on the control it has pressed press that one again", () => {
  const [pause, step] = [0, 1].map(() => document.body.appendChild(document.createElement("button")));
  const mouseOn = (target: Element | undefined, type: string, buttons = 0) =>
    act(() =>
      target?.dispatchEvent(new PointerEvent(type, { pointerType: "mouse", buttons, bubbles: true })),
    );
  const click = (target?: Element) => {
    mouseOn(target, "pointerdown", 1);
    mouseOn(target, "pointerup");
  };
  const taking = () => [pause, step].map((button) => button?.hasAttribute("data-resting"));

  click(pause);
  expect(after(3000)).toBe("hidden");
  expect(taking()).toEqual([true, false]);
  click(pause);
  expect(after(3000)).toBe("hidden");
  expect(taking(), "each time").toEqual([true, false]);

  mouseOn(document.body, "pointermove");
  expect(after(3000)).toBe("hidden");
  expect(taking(), "the mouse has left it").toEqual([false, false]);

  mouseOn(step, "pointermove");
  expect(after(3000)).toBe("hidden");
  expect(taking(), "it has only come to rest there").toEqual([false, false]);
  pause?.remove();
  step?.remove();
});
