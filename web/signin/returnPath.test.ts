// @vitest-environment jsdom
import { expect, test } from "vitest";
import { rememberReturnPath, takeRememberedReturnPath } from "./returnPath";

test("leads to the page that this tab wanted, though another tab's sign-in page has opened since", () => {
  window.history.replaceState(null, "", "/login?redirectUrl=%2Fworkspaces%2Facme");
  rememberReturnPath(window.location.search);
  rememberReturnPath("?redirectUrl=%2Fweb%2Fmeeting%2F42");
  expect(takeRememberedReturnPath()).toBe("/workspaces/acme");
});
