import { expect, test, vi } from "vitest";
import { type PublishTarget, startPublishingPayload } from "./startPublishingPayload";

const relay = { urls: "turn:relay.example", username: "u", credential: "c" };
const direct = { anycastIp: null, isThroughAccelerator: false, iceServers: [relay] };
const target: PublishTarget = {
  roomId: "12",
  seat: { server: { wsUrl: "wss://gateway/eu/10.0.0.1" } },
  route: direct,
  userId: null,
  hdrEnabled: false,
};
const always = {
  "streaming.roomId": "12",
  "streaming.janusUrl": "wss://gateway/eu/10.0.0.1",
  "video.hdrEnabled": false,
};

test.each<[rule: string, Partial<PublishTarget>, expected: object]>([
  ["what is unknown stays out", {}, { ...always, iceServer: [relay] }],
  [
    "a PIN and the page's origin go in both forms",
    {
      seat: { ...target.seat, pin: 42 },
      startUrl: "https://app.example:8443/desktop?x=1",
      userId: "iris",
    },
    {
      ...always,
      iceServer: [relay],
      "streaming.userId": "iris",
      "streaming.pin": "42",
      "streaming.origin": "https://app.example:8443",
      streaming: { pin: "42", origin: "https://app.example:8443" },
    },
  ],
  ["a start address that is none is left out", { startUrl: "desktop" }, { ...always, iceServer: [relay] }],
  [
    "the accelerator is named, and said to be used",
    { route: { anycastIp: "192.0.2.1", isThroughAccelerator: true, iceServers: [] } },
    { ...always, iceServer: [], gaFilter: { gaIp: "192.0.2.1", enabled: true } },
  ],
  [
    "an accelerator that is not used is named all the same",
    { route: { ...direct, anycastIp: "192.0.2.1" } },
    { ...always, iceServer: [relay], gaFilter: { gaIp: "192.0.2.1", enabled: false } },
  ],
])("start payload: %s", (_rule, change, expected) => {
  vi.spyOn(console, "warn").mockReturnValue();
  expect(startPublishingPayload({ ...target, ...change })).toEqual(expected);
});
