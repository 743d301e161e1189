import type { Locator } from "playwright-core";
import { assert } from "./expect";

/** For a start by the keyboard, while the mouse is on the next row: a press at that moment must not hit another one. */
export async function staysUnderPointer(row: Locator, act: () => Promise<unknown>): Promise<void> {
  await row.hover();
  const before = await row.boundingBox();
  await act();
  assert.deepEqual(await row.boundingBox(), before, "the row stays under the pointer");
}
