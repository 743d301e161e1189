// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { clickOnTouchEnd } from "./useTapHandlers";

it("selects a menu's item where the finger lifts, but not after it has slid off or scrolled", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  const onSelect = vi.fn();
  act(() =>
    root.render(
      <button type="button" onClick={onSelect} onTouchEnd={clickOnTouchEnd}>
        <span>Sign out</span>
      </button>,
    ),
  );
  const label = host.querySelector("span") as HTMLElement;
  const lift = (below: Element | null, cancelable = true) => {
    document.elementFromPoint = () => below;
    const changedTouches = [{ clientX: 5, clientY: 5 }];
    label.dispatchEvent(
      Object.assign(new Event("touchend", { bubbles: true, cancelable }), { changedTouches }),
    );
  };
  lift(document.body);
  lift(null);
  lift(label, false);
  expect(onSelect).not.toHaveBeenCalled();
  lift(label);
  expect(onSelect).toHaveBeenCalledTimes(1);
  act(() => root.unmount());
  host.remove();
  vi.unstubAllGlobals();
});
