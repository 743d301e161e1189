import { expect, test } from "vitest";
import { effectivePrepareStatus } from "./readiness";

test("a prepare status counts only for the current buffer mode", () => {
  const mode = { isPreparedInCurrentMode: false, isPreparingInCurrentMode: true };
  const statuses = (["prepared", "preparing", undefined] as const).map((status) =>
    effectivePrepareStatus(status, mode),
  );
  expect(statuses).toEqual(["not_prepared", "preparing", "not_prepared"]);
});
