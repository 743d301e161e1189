// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, it, vi } from "vitest";
import { ReadyToPresentRow } from "./ReadyToPresentRow";
import type { ReadyItem } from "./readyItem";

afterEach(() => void vi.unstubAllGlobals());

it("removes one film after another at a steady pace, but never presents the next one", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const item: ReadyItem = { id: "a", name: "a.mp4", status: "ready", source: "local", selectable: true };
  const [onSelect, onRemove] = [vi.fn(), vi.fn()];
  const host = document.createElement("div");
  const root = createRoot(host);
  act(() => root.render(<ReadyToPresentRow item={item} onSelect={onSelect} onRemove={onRemove} />));
  // Browsers count the clicks on one spot, whatever has moved there meanwhile.
  for (const detail of [1, 2, 3, 4]) {
    for (const button of host.querySelectorAll("button")) {
      button.dispatchEvent(new MouseEvent("click", { bubbles: true, detail }));
    }
  }
  expect([onRemove.mock.calls.length, onSelect.mock.calls.length]).toEqual([3, 1]);
  act(() => root.unmount());
});
