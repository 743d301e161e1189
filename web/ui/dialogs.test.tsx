// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { DialogManager } from "./DialogManager";
import { askUnlessDismissed } from "./dialogs";

test("asks each time, until a confirmed question was told not to come back", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  await act(async () => root.render(<DialogManager />));
  const press = vi.fn();
  const ask = () => act(async () => askUnlessDismissed("asked", press, { title: "Show it?", body: "" }));
  const click = (name: string) =>
    act(async () => {
      const controls = [...document.querySelectorAll<HTMLElement>("[role=dialog] :is(label, button)")];
      controls.find(({ textContent }) => textContent === name)?.click();
    });
  const presses = [];
  for (const answers of [
    ["Continue"],
    ["Don't show this again", "Cancel"],
    ["Don't show this again", "Continue"],
    [],
  ]) {
    await ask();
    for (const answer of answers) await click(answer);
    presses.push(press.mock.calls.length);
  }
  expect(presses).toEqual([1, 1, 2, 3]);
  await act(async () => root.unmount());
});
