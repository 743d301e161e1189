import { expect, test } from "vitest";
import { readDamConnectHandoff } from "./damConnectHandoff";

test.each([
  [
    "#provider=Box&t=abc&from=desktop&nonce=",
    false,
    { provider: "box", fields: { ticket: "abc", from: "desktop" } },
  ],
  ["", false, { reason: "fragment-missing" }],
  ["", true, { reason: "returned-after-submit" }],
  ["#provider=..%2Fusers&t=abc", false, { reason: "provider-unusable", detail: "../users" }],
])("%s, spent: %s", (hash, isSpent, expected) => {
  expect(readDamConnectHandoff(hash, isSpent)).toMatchObject(expected);
});
