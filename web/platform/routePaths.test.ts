// @vitest-environment jsdom
import { expect, test } from "vitest";
import { safeReturnPath } from "./routePaths";

test.each([
  ["/workspaces/me?tab=a#b", "/workspaces/me?tab=a#b"],
  ["https://elsewhere.example/", undefined],
  ["//elsewhere.example/", undefined],
  ["/\\elsewhere.example/", undefined],
  ["/\t/elsewhere.example/", undefined],
  ["/a/..//elsewhere.example", undefined],
  ["javascript:alert(1)", undefined],
  ["", undefined],
])("the way back %j", (target, path) => expect(safeReturnPath(target)).toBe(path));
