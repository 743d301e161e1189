// @vitest-environment jsdom
import { expect, onTestFinished, test, vi } from "vitest";
import { deliver } from "../../realtime/hear";
import { connectWebSocket, disconnectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { userCell } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { toast } from "../../ui/toast";
import {
  CONTROL_UNAVAILABLE_TEXT,
  clearPlaybackRequests,
  createPlaybackControlRequests,
} from "./playbackControlRequests";
import {
  askedPlaybackRoomsAtom,
  grantedPlaybackRoomsAtom,
  pendingPlaybackRequestsAtom,
} from "./playbackRequestStore";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

const request = { requestId: "r1", roomId: "71", userId: "user_tess", userName: "Tess", at: 0 };
const pending = () => sharedStore.get(pendingPlaybackRequestsAtom).size;

function meeting() {
  vi.useFakeTimers();
  connectWebSocket("tess");
  testSocket().open("a");
  const replies = new Map<string, (reply: object) => void>();
  for (const event of ["request", "decision", "sync"].map((name) => `playback-control-${name}`))
    testSocket().on(event, (...values) => replies.set(event, values.at(-1)));
  const requests = createPlaybackControlRequests();
  const stop = requests.follow(() => "71");
  const info = vi.spyOn(toast, "info").mockImplementation(() => {});
  vi.spyOn(toast, "action").mockImplementation(() => {});
  onTestFinished(() => {
    stop();
    disconnectWebSocket();
    clearPlaybackRequests();
    vi.restoreAllMocks();
    vi.useRealTimers();
  });
  /** Without a reply, the message times out. */
  async function reply(event: string, payload?: object) {
    if (payload) replies.get(`playback-control-${event}`)?.(payload);
    await vi.advanceTimersByTimeAsync(payload ? 0 : 5000);
  }
  return { ...requests, reply, notices: () => info.mock.calls.map(([text]) => text) };
}

test.each<[reason: string | undefined, notices: string[], pending: number]>([
  ["already_handled", [], 0],
  ["stream_gone", ["That stream ended before you answered"], 0],
  ["multi_meeting", [CONTROL_UNAVAILABLE_TEXT], 0],
  ["forbidden", ["Could not answer that request"], 1],
  [undefined, ["Could not answer that request"], 1],
])("a decision that fails with %s", async (reason, expected, left) => {
  const { decide, reply, notices } = meeting();
  deliver("playback-control-request", request);
  void decide(request, "allow");
  expect(pending()).toBe(0);
  await reply("decision", reason ? { ok: false, reason } : undefined);
  expect([notices(), pending()]).toEqual([expected, left]);
});

test("somebody who becomes an admin sees the request that already waits", async () => {
  const { reply } = meeting();
  await reply("sync", { ok: true });
  sharedStore.set(userCell, { id: "ann", email: "ann@example.com" });
  deliver("permissions-update", { viewers: [{ id: "ann", permissionRole: "admin" }] });
  await reply("sync", { ok: true, pending: [request] });
  expect(pending()).toBe(1);
});

test("a request waits until it times out, or its stream stops", async () => {
  const { requestControl, reply, notices } = meeting();
  const asked = () => [...sharedStore.get(askedPlaybackRoomsAtom)];
  void requestControl("71");
  await reply("request");
  expect([asked(), notices()]).toEqual([
    [],
    ["No answer from the server — your request may not have been sent"],
  ]);
  void requestControl("71");
  await reply("request", { ok: true });
  expect(asked()).toEqual(["71"]);
  deliver("stream-stopped", { roomId: "71" });
  expect(asked()).toEqual([]);
});

test("a grant that was lost here only comes back to a viewer who asks again", async () => {
  const { requestControl, reply } = meeting();
  await reply("sync", { ok: true, granted: ["71"] });
  deliver("stream-stopped", { roomId: "71" });
  void requestControl("71");
  await reply("request", { ok: false, reason: "already_allowed" });
  await reply("sync", { ok: true, granted: ["71"] });
  expect([...sharedStore.get(grantedPlaybackRoomsAtom)]).toEqual(["71"]);
});

test("a viewer who may have missed the decision can ask again", async () => {
  const { requestControl, reply } = meeting();
  void requestControl("71");
  await reply("request", { ok: true });
  testSocket().open("b");
  expect([...sharedStore.get(askedPlaybackRoomsAtom)]).toEqual([]);
});

test("a decision that is delivered twice doesn't answer the next request", async () => {
  const { requestControl, reply, notices } = meeting();
  sharedStore.set(userCell, { id: request.userId, email: "tess@example.com" });
  const decline = () => deliver("playback-control-request-resolved", { ...request, decision: "decline" });
  decline();
  void requestControl("71");
  await reply("request", { ok: true });
  decline();
  expect([...sharedStore.get(askedPlaybackRoomsAtom)]).toEqual(["71"]);
  expect(notices()).toEqual(["Admin declined your request"]);
});

test("a sync brings back no resolved request, and counts only on the connection that asked", async () => {
  const { reply } = meeting();
  deliver("playback-control-request-resolved", { ...request, decision: "decline" });
  await reply("sync", { ok: true, pending: [request], granted: ["71"] });
  expect(pending()).toBe(0);
  testSocket().open("b");
  testSocket().lose();
  await reply("sync", { ok: true });
  expect([...sharedStore.get(grantedPlaybackRoomsAtom)]).toEqual(["71"]);
  testSocket().open("c");
  await reply("sync", { ok: true });
  expect([...sharedStore.get(grantedPlaybackRoomsAtom)]).toEqual([]);
});
