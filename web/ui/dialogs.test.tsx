// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { DialogManager } from "./DialogManager";
import { DialogKind, dialogs } from "./dialogs";

test("keeps that a question is not to come back only once it was confirmed", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  await act(async () => root.render(<DialogManager />));
  const onDismiss = vi.fn();
  const question = { title: "Show it?", body: "", onDismiss, onConfirm() {} };
  const click = (name: string) =>
    act(async () => {
      const controls = [...document.querySelectorAll<HTMLElement>("[role=dialog] :is(label, button)")];
      controls.find(({ textContent }) => textContent === name)?.click();
    });
  const kept = [];
  for (const answers of [
    ["Continue"],
    ["Don't show this again", "Cancel"],
    ["Don't show this again", "Continue"],
  ]) {
    await act(async () => void dialogs.open(DialogKind.Confirm, question));
    for (const answer of answers) await click(answer);
    kept.push(onDismiss.mock.calls.length);
  }
  expect(kept).toEqual([0, 0, 1]);
  await act(async () => root.unmount());
});
