// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { SidePanelFrame } from "./SidePanelFrame";
import { closeSidePanel, showSidePanel } from "./sidePanel";

it("gives the focus back to the button that opened it", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const opener = document.body.appendChild(document.createElement("button"));
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  act(() => root.render(<SidePanelFrame />));
  opener.focus();
  act(() => showSidePanel(({ onClose }) => <button type="button" onClick={onClose} />));
  document.querySelector<HTMLElement>("aside button")?.focus();
  act(closeSidePanel);
  expect(document.activeElement).toBe(opener);
  act(() => root.unmount());
});
