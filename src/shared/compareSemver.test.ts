import { expect, test } from "vitest";
import { compareSemver } from "./compareSemver";

test.each([
  ["v4.0.10", "4.0.9", 1],
  [" 4.1 ", "4.1.0", 0],
  ["4.0.4", "4.0.4-beta.1", 1],
  ["4.0.5-beta.1", "4.0.4", 1],
  ["4.0.4-beta.10", "4.0.4-beta.2", 1],
  ["4.0.4-beta-2", "4.0.4-beta-3", 0],
])("%s against %s: %i", (a, b, sign) => {
  expect(Math.sign(compareSemver(a, b))).toBe(sign);
  expect(Math.sign(compareSemver(b, a)) + sign).toBe(0);
});
