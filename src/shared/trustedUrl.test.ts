import { expect, test } from "vitest";
import { isTrustedUrl } from "./trustedUrl";

test.each([
  ["https://app.test/desktop?x#y", "https://app.test/start", true],
  ["https://app.test:444/", "https://app.test", false],
  ["http://app.test/", "https://app.test", false],
  ["https://evil.test/https://app.test", "https://app.test", false],
  ["file:///opt/app/offline.html", "https://app.test", true],
  ["file:///opt/app/offline.html", "not an address", true],
  ["https://app.test/", "not an address", false],
  ["data:text/html,x", "data:text/html,y", false],
  ["", "https://app.test", false],
  [undefined, "https://app.test", false],
])("frame %j of an application at %j: %j", (frame, start, trusted) => {
  expect(isTrustedUrl(frame, start)).toBe(trusted);
});
