import { expect, test } from "vitest";
import { openClientGrants } from "./clientGrants";

test("a token is good once, and not after five minutes", () => {
  let now = 0;
  const { teamsTokens } = openClientGrants(() => now);
  const [used, late] = [teamsTokens.issue({ email: "a" }), teamsTokens.issue({ email: "b" })];
  expect(teamsTokens.redeem(used)).toEqual({ email: "a" });
  expect(teamsTokens.redeem(used)).toBeUndefined();
  now = 5 * 60 * 1000;
  expect(teamsTokens.redeem(late)).toBeUndefined();
});

test("a browser sign-in needs its challenge, and waits for its own participant's next context", () => {
  const grants = openClientGrants();
  const begin = () => grants.beginBrowserSignIn(grants.newZoomContext("ann")) ?? {};
  expect(grants.beginBrowserSignIn("made-up")).toBeUndefined();
  expect(grants.finishBrowserSignIn({ ...begin(), challenge: "other" }, "user_ann")).toBe(false);
  expect(grants.finishBrowserSignIn(begin(), "user_ann")).toBe(true);
  expect(grants.pendingUserId(grants.newZoomContext("bob"))).toBeUndefined();
  expect(grants.pendingUserId(grants.newZoomContext("ann"))).toBe("user_ann");
});
