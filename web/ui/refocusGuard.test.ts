import { expect, it } from "vitest";
import { createRefocusGuard } from "./refocusGuard";

it("spares only the press that brings the window back, whether or not anything was open", () => {
  const page = new EventTarget();
  const isSpared = createRefocusGuard(true, page);
  const press = () => page.dispatchEvent(new Event("pointerdown"));

  press();
  expect(isSpared()).toBe(false);

  page.dispatchEvent(new Event("blur"));
  press();
  expect([isSpared(), isSpared()]).toEqual([true, true]);
  press();
  expect(isSpared()).toBe(false);

  page.dispatchEvent(new Event("blur"));
  press(); // with nothing open
  press();
  expect(isSpared()).toBe(false);
});
