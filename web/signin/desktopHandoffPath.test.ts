import { expect, test } from "vitest";
import { desktopHandoffPath } from "./desktopHandoffPath";

test.each([
  ["code=a%2Bb%26c%3Dd", "/callback?code=a%2Bb%26c%3Dd"],
  ["damType=box&success=true&damSession=s%26t", "/dam/callback?damSession=s%26t&damType=box"],
  ["damType=box&success=false&damSession=s", "/open"],
  ["", "/open"],
])("%s starts the app with %s", (query, path) => {
  expect(desktopHandoffPath(new URLSearchParams(query))).toBe(path);
});
