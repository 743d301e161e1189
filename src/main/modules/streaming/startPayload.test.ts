import { expect, test } from "vitest";
import { readStartPayload } from "./startPayload";

test.each([
  ["flat keys first", { "streaming.roomId": 42, roomId: "7", "streaming.pin": "", pin: "p" }, "42", "p"],
  ["a nested PIN", { roomId: "7", streaming: { pin: "nested" }, pin: "plain" }, "7", "nested"],
  ["nothing", null, undefined, undefined],
])("the start payload: %s", (_rule, payload, roomId, pin) => {
  expect(readStartPayload(payload)).toMatchObject({ roomId, pin, iceServers: [], janusUrl: "" });
});
