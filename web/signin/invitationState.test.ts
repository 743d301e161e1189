import { expect, test } from "vitest";
import { deriveInvitationState } from "./invitationState";

const preview = (status: string) => ({ status, orgName: "Northlight", invitedEmail: "Ann@Example.com" });
const ann = { email: "ann@example.com" };

test.each([
  ["the link has no usable invitation", undefined, ann, "invalid"],
  ["an ended invitation says so before anybody has to sign in", preview("expired"), null, "expired"],
  ["an unknown status", preview("paused"), ann, "invalid"],
  ["nobody is signed in", preview("pending"), null, "need-login"],
  ["who is signed in is not known yet", preview("pending"), "unknown", "loading"],
  ["the service doesn't say who is signed in", preview("pending"), "silent", "unreachable"],
  ["letter case makes no other person", preview("pending"), ann, "ready"],
  ["somebody else is signed in", preview("pending"), { email: "bob@example.com" }, "email-mismatch"],
] as const)("%s", (_case, invitation, session, state) => {
  const facts = { isLoading: false, isUnreachable: false, preview: invitation, session };
  expect(deriveInvitationState(facts)).toBe(state);
});
