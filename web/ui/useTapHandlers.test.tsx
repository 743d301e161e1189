// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { clickOnTouchEnd } from "./useTapHandlers";

it("selects a menu's item where the finger lifts, but not after it has slid off", () => {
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
  for (const below of [document.body, null, label]) {
    document.elementFromPoint = () => below;
    const changedTouches = [{ clientX: 5, clientY: 5 }];
    label.dispatchEvent(Object.assign(new Event("touchend", { bubbles: true }), { changedTouches }));
    expect(onSelect).toHaveBeenCalledTimes(below === label ? 1 : 0);
  }
  act(() => root.unmount());
  host.remove();
  vi.unstubAllGlobals();
});
