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

it("gives a held Space nothing to answer in a meeting client, where people talk by it", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  window.history.replaceState(null, "", "/zoom/meeting/m1");
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  const config = { title: "Show “a.mov” to everybody?", body: "", onConfirm: vi.fn() };
  await act(async () => root.render(<ConfirmDialog config={config} onClose={() => {}} />));
  expect(document.activeElement?.getAttribute("role")).toBe("dialog");
  await act(async () => root.unmount());
  window.history.replaceState(null, "", "/");
});

it("takes the second half of a double-click that led to it for no answer", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  const config = {
    ...{ title: "Use the watermark instead?", body: "", cancelLabel: "No protection" },
    ...{ onDecline: vi.fn(), onConfirm: vi.fn() },
  };
  await act(async () => root.render(<ConfirmDialog config={config} onClose={() => {}} />));
  const click = (name: string, detail: number) =>
    act(async () => {
      const button = [...document.querySelectorAll("button")].find(({ textContent }) => textContent === name);
      button?.dispatchEvent(new MouseEvent("click", { detail, bubbles: true }));
    });
  await click("No protection", 2);
  await click("Continue", 2);
  expect([config.onDecline, config.onConfirm].map(({ mock }) => mock.calls.length)).toEqual([0, 0]);
  await click("No protection", 1);
  expect(config.onDecline).toHaveBeenCalledOnce();
  await act(async () => root.unmount());
});
