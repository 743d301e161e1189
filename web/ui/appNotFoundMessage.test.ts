import { expect, it } from "vitest";
import { appNotFoundMessage, PREMIERE_UNAVAILABLE } from "./appNotFoundMessage";

it.each([
  ["source_list_failed", undefined, /restart Quorvane/],
  [PREMIERE_UNAVAILABLE, undefined, /Open Premiere Pro/],
  ["select_source_refused", { isWindow: false }, /was closed/],
  ["select_source_refused", { isWindow: true }, /full-screen/],
  ["id_not_in_list", { isCloaked: true, isMinimized: true }, /virtual desktop/],
  ["id_not_in_list", { isMinimized: true, hasMonitor: false }, /minimized/],
  ["id_not_in_list", { hasMonitor: false }, /off-screen/],
  ["id_not_in_list", undefined, /full-screen/],
])("%s with %o", (reason, state, text) => {
  expect(appNotFoundMessage(reason, state)).toMatch(text);
});
