// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { ConfirmDialog } from "./ConfirmDialog";

it.each([
  ["primary", "Continue"],
  ["destructive", "Cancel"],
] as const)("lets Enter answer a %s question with %s, but not while it is held", async (variant, answer) => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  const config = { title: "Turn on DRM?", body: "", variant, onConfirm: vi.fn() };
  await act(async () => root.render(<ConfirmDialog config={config} onClose={() => {}} />));
  const focused = document.activeElement;
  expect(focused?.textContent).toBe(answer);
  const isAnsweredBy = (repeat: boolean) =>
    focused?.dispatchEvent(
      new KeyboardEvent("keydown", { key: "Enter", repeat, bubbles: true, cancelable: true }),
    );
  expect([isAnsweredBy(true), isAnsweredBy(false)]).toEqual([false, true]);
  await act(async () => root.unmount());
});
