import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { deliver, hear } from "../hear";
import { annotationEvents } from "./annotations";
import { fileEvents } from "./files";
import { participantEvents } from "./participants";
import { playbackEvents } from "./playback";
import { playbackControlEvents } from "./playbackControl";
import { seatEvents } from "./seat";
import { streamEvents } from "./streams";

beforeEach(() => void vi.spyOn(console, "warn").mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

const toPage = {
  ...annotationEvents.toPage,
  ...streamEvents.toPage,
  ...participantEvents.toPage,
  ...playbackEvents.toPage,
  ...playbackControlEvents.toPage,
  ...fileEvents.toPage,
  ...seatEvents.toPage,
};

/** What a listener gets of a payload; undefined when it is dropped. */
function received(event: keyof typeof toPage, payload: unknown): unknown {
  let result: unknown;
  const end = hear({ toPage }, { [event]: (valid: unknown) => (result = valid) });
  deliver(event, payload);
  end();
  return result;
}

const stream = { roomId: "7", userId: "anna", userName: "Anna", streamType: "webrtc" };
const record = {
  v: 1,
  roomId: "7",
  epoch: 1,
  version: 1,
  assetId: "a",
  kind: "file",
  pipe: "hls",
  state: "paused",
  anchorPos: 3,
  anchorServerMs: 5,
  rate: 1,
  loop: false,
  sealed: true,
};
const viewer = { userId: "ben", state: "playing" };
const count = { roomId: "7", active: 1, total: 2 };
const asked = { requestId: "r", roomId: "7", userId: "ben", userName: "Ben", at: 5 };

it.each<[what: string, event: keyof typeof toPage, payload: unknown, expected: unknown]>([
  [
    "a stream without a name, one without its region and one whose file is unknown are shown",
    "streams-sync",
    {
      type: "full",
      streams: [
        { ...stream, userName: undefined },
        { ...stream, servers: [{}] },
        { ...stream, streamType: "dam", damMetadata: { damType: "local" }, canPresent: null },
      ],
    },
    {
      streams: [
        { userName: "", roomId: "7" },
        { userName: "Anna", servers: [{}] },
        { streamType: "dam", damMetadata: undefined },
      ],
    },
  ],
  [
    "a stream of an unknown kind costs only itself",
    "streams-sync",
    { type: "full", streams: [null, { ...stream, streamType: "hologram" }, stream] },
    { streams: [stream] },
  ],
  [
    "a missing list of streams is an empty one",
    "streams-sync",
    { type: "full", streams: null },
    { streams: [] },
  ],
  [
    "a room can be watched whose watermark has no size and place",
    "stream-ready",
    { ...stream, watermark: { text: "Secret" }, server: { wsUrl: "ws://gateway" } },
    {
      watermark: { text: "Secret", size: "small", position: { x: 0.5, y: 0.85 } },
      server: { wsUrl: "ws://gateway" },
    },
  ],
  [
    "a watermark that changes without a size is drawn",
    "watermark-updated",
    { roomId: "7", text: "Secret", size: null },
    { text: "Secret", size: "small", positionX: 0.5, positionY: 0.85 },
  ],
  [
    "a refusal without a text still ends the wait",
    "watch-stream-error",
    { roomId: "7", error: null },
    { roomId: "7", error: "" },
  ],
  [
    "a viewer in an unknown state costs no count",
    "stream-viewer-counts",
    {
      counts: [{ ...count, viewers: [viewer, { ...viewer, state: "buffering" }, { state: "playing" }] }, {}],
    },
    { counts: [{ ...count, viewers: [viewer, { userId: "ben", state: "buffering" }] }] },
  ],
  [
    "a permission that is null is not granted, and the others count",
    "permissions-update",
    {
      viewers: [{ id: "ben", canDraw: null, canPresent: true }, {}, { id: "cleo", permissionRole: "owner" }],
      publishers: null,
    },
    {
      viewers: [
        { id: "ben", canPresent: true },
        { id: "cleo", permissionRole: undefined },
      ],
    },
  ],
  [
    "who comes and goes beside an odd record is noticed",
    "participants-batch",
    { joined: [{ name: "nobody" }, { id: "ben", name: null }], left: [null, { participantId: "cleo" }] },
    { joined: [{ id: "ben" }], left: [{ participantId: "cleo" }] },
  ],
  [
    "a playback record needs none of its optional fields",
    "playback-record",
    { ...record, progressive: {}, anchorAuto: "no" },
    record,
  ],
  [
    "a new source with an odd detail is played",
    "dam-source-changed",
    {
      roomId: "7",
      damStats: {
        assetId: "b",
        mode: "remux",
        drmConfig: { widevine: {}, hardwareDrm: true },
        duration: "9",
      },
    },
    { damStats: { assetId: "b", mode: "remux", drmConfig: { hardwareDrm: true }, duration: undefined } },
  ],
  [
    "a request for control needs no name",
    "playback-control-request",
    { ...asked, userName: null },
    { requestId: "r", userName: "" },
  ],
  [
    "thumbnails arrive without their index",
    "dam-sprites-ready",
    { assetId: "a", spriteUrl: "/s.jpg" },
    { spriteUrl: "/s.jpg" },
  ],
  [
    "a meeting without an id costs no other",
    "meeting-permissions-update",
    { meetingWithRoles: [{}, { meetingId: "m", permissionRole: null }] },
    { meetingWithRoles: [{ meetingId: "m" }] },
  ],
  [
    "a comment is shown without an attachment that can't be",
    "source-annotations-state",
    {
      streamId: "7",
      annotations: [
        { id: "a", mediaTimeSec: 2, attachments: [{ id: 5 }] },
        { id: "b", mediaTimeSec: 3 },
      ],
    },
    {
      annotations: [
        { id: "a", attachments: [] },
        { id: "b", attachments: [] },
      ],
    },
  ],
  [
    "a platform without a meeting is recorded",
    "platform-update",
    { platform: "zoom" },
    { platform: "zoom", meetingId: "" },
  ],
])("%s", (_what, event, payload, expected) => {
  expect(received(event, payload)).toMatchObject(expected as object);
});

it("drops a payload that can't be told from another", () => {
  expect(received("stream-started", { ...stream, roomId: undefined })).toBeUndefined();
  expect(received("stream-stopped", "7")).toBeUndefined();
  expect(received("playback-record", { ...record, anchorPos: null })).toBeUndefined();
});

it("drops a stream that may need marks, rather than show it without them", () => {
  const odd = { ...stream, forensicWatermarkEnabled: "true" };
  expect(received("streams-sync", { type: "full", streams: [odd, stream] })).toMatchObject({
    streams: [stream],
  });
});
