import { expect, test } from "vitest";
import { startFailure } from "./startFailure";

test.each([
  ["V2 native addon not available", { code: "native_unavailable" }],
  ["Failed to join room: no such room (code: 426)", { code: "janus_error", janusCode: 426 }],
  ["Timeout waiting for room join", { code: "join_timeout" }],
  ["The engine failed to create offer: not connected", { code: "offer_failed" }],
  ["getaddrinfo ENOTFOUND gateway", { code: "ws_error" }],
  ["Connection refused", { code: "ws_error" }],
  ["Request timeout", { code: "start_error" }],
])("a start that fails with '%s'", (message, failure) => {
  expect(startFailure(new Error(message))).toEqual({ message, ...failure });
});
