import { expect, it } from "vitest";
import { djb2Hash, generateAvatarColor } from "./colorGenerator";

it("gives the colours that other clients show", () => {
  expect(generateAvatarColor("abc")).toBe("#de6cba");
  expect(generateAvatarColor("")).toBe("#FF5733");
});

it("does not wrap the sum at 32 bits, because other clients don't", () => {
  expect(djb2Hash("The quick brown fox jumps over the lazy dog")).toBeGreaterThan(2 ** 32);
});
