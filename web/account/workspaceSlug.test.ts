import { expect, test } from "vitest";
import { sanitizeSlugInput, slugify, validateSlug } from "./workspaceSlug";

test.each([
  ["", null],
  ["me", "Must be at least 3 characters."],
  ["a".repeat(51), "Must be 50 characters or fewer."],
  ["AB-c", "Only lowercase letters, numbers, and hyphens are allowed."],
  ["-abc", "Cannot start or end with a hyphen."],
  ["members", '"members" is reserved. Please choose another.'],
  ["acme-films", null],
])("%s: %s", (slug, message) => expect(validateSlug(slug)).toBe(message));

test("turns a name into a valid address, also when it is cut at a hyphen", () => {
  expect(slugify("  Acme Films, Inc. ")).toBe("acme-films-inc");
  expect(slugify("Über Films")).toBe("ber-films");
  expect(slugify(`${"a".repeat(49)} b`)).toBe("a".repeat(49));
  expect(sanitizeSlugInput("My Team!-")).toBe("myteam-");
});
