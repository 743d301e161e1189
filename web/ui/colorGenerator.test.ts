import { expect, it } from "vitest";
import { djb2Hash, generateAvatarColor } from "./colorGenerator";

it("gives the colours that other clients show", () => {
  expect(generateAvatarColor("abc")).toBe("#de6cba");
  expect(generateAvatarColor("")).toBe("#FF5733");
});

it("sums beyond 32 bits", () => {
  expect(djb2Hash("The quick brown fox jumps over the lazy dog")).toBeGreaterThan(2 ** 32);
});
