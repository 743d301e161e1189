import { expect, test } from "vitest";
import { ApiError } from "../api/http";
import { testRefusal } from "../api/testRefusal";
import { deriveInvitationState } from "./invitationState";

const preview = (status: string) => ({ status, orgName: "Northlight", invitedEmail: "Ann@Example.com" });

test.each([
  ["the service can't be reached", "unreachable", new ApiError("Network Error")],
  ["the service refuses the token", "invalid", testRefusal(404)],
])("no preview, since %s: %s", (_why, state, error) => {
  expect(deriveInvitationState({ isLoading: false, error, preview: undefined, email: undefined })).toBe(
    state,
  );
});

test.each([
  ["the link has no usable invitation", undefined, "ann@example.com", "invalid"],
  ["an ended invitation says so before anybody has to sign in", preview("expired"), undefined, "expired"],
  ["an unknown status", preview("paused"), "ann@example.com", "invalid"],
  ["nobody is signed in", preview("pending"), undefined, "need-login"],
  ["letter case makes no other person", preview("pending"), "ann@example.com", "ready"],
  ["somebody else is signed in", preview("pending"), "bob@example.com", "email-mismatch"],
])("%s", (_case, invitation, email, state) => {
  expect(deriveInvitationState({ isLoading: false, error: null, preview: invitation, email })).toBe(state);
});
