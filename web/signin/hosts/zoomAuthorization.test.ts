import { expect, test } from "vitest";
import { decideAuthorization } from "./zoomAuthorization";

const pending = { state: "ours", codeVerifier: "verifier" };

test.each([
  ["its own state", { result: true, code: "c", state: "ours" }, pending, "granted"],
  ["no state", { result: true, code: "c" }, pending, "granted"],
  ["a foreign state", { result: true, code: "c", state: "theirs" }, pending, "unrequested"],
  ["no attempt pending", { result: true, code: "c" }, null, "unrequested"],
  ["no code", { result: true }, pending, "ignored"],
  ["consent declined", { result: false }, pending, "cancelled"],
  ["somebody else's consent declined", { result: false, state: "theirs" }, pending, "ignored"],
])("an authorisation with %s", (_name, event, attempt, kind) => {
  expect(decideAuthorization(event, attempt).kind).toBe(kind);
});
