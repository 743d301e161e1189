import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { testRefusal } from "../../api/testRefusal";
import { LoggedEventEmitter } from "../../lib/loggedEventEmitter";
import { GatewayRefusal } from "../../webrtc/janusMessages";
import type { UnhealthyReason } from "./health";
import type { JanusViewerClientEvents } from "./janusViewerClient";
import { LiveConnection, type LiveTarget, type ViewingClient } from "./liveConnection";
import { NoPublisherError } from "./videoRoomMessages";

class FakeClient extends LoggedEventEmitter<JanusViewerClientEvents> implements ViewingClient {
  isOpen = false;
  bytesReceived = 500;
  framesDecoded = 0;
  reason: UnhealthyReason | null = null;
  token = "";
  join: (pin?: string) => Promise<void> = async () => {};
  constructor() {
    super("FakeClient");
  }
  connect = async (_url: string, token: string) => {
    this.isOpen = true;
    this.token = token;
  };
  joinRoom = (_roomId: string, pin?: string) => this.join(pin);
  updateToken = (token: string) => {
    this.token = token;
  };
  disconnect = () => {
    this.isOpen = false;
    this.emit("disconnected");
  };
  isConnected = () => this.isOpen;
  lookAtMedia = async () => {};
  unhealthyReason = () => this.reason;
  getStream = () => ({
    id: null,
    mediaStream: null,
    isConnecting: false,
    isLoading: false,
    hasVideo: true,
    hasAudio: true,
  });
  firstPictureSnapshot = () => ({
    bytesReceived: this.bytesReceived,
    framesDecoded: this.framesDecoded,
  });
  fail(error: Error) {
    this.emit("error", error);
  }
  lose() {
    this.emit("disconnected");
  }
}

const stream = (roomId: string) => ({ roomId, streamType: "webrtc" as const, userName: "Iris" });
const silent = () => {};

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000 });
  for (const level of ["error", "warn", "info"] as const) vi.spyOn(console, level).mockImplementation(silent);
});
const opened: { close(): void }[] = [];
afterEach(() => {
  for (const connection of opened.splice(0)) connection.close();
  vi.useRealTimers();
});

async function open(
  prepare: (client: FakeClient) => void = silent,
  { tokenError = null as Error | null, canReceive = true, random = 0.5 } = {},
) {
  const built: FakeClient[] = [];
  /** Seconds after the start at which each attempt began. */
  const attempts: number[] = [];
  const reported: string[] = [];
  const startedAt = Date.now();
  const state = {
    unreachable: [] as string[],
    token: 0,
    pin: "1",
    refusal: null as Error | null,
    tokenError,
    errors: [] as unknown[],
  };
  const connection = new LiveConnection<FakeClient>({
    canReceive,
    createClient: () => {
      const client = new FakeClient();
      prepare(client);
      built.push(client);
      return client;
    },
    fetchToken: async () => {
      if (state.tokenError) throw state.tokenError;
      return `token-${++state.token}`;
    },
    watch: async () => {
      attempts.push((Date.now() - startedAt) / 1000);
      if (state.refusal) throw state.refusal;
      return { server: { wsUrl: "ws://gateway/janus" }, pin: state.pin };
    },
    isRefusal: () => true,
    reportNoPublisher: (roomId) => reported.push(roomId),
    firstPicture: {
      want: silent,
      drop: silent,
      connecting: silent,
      connected: silent,
      failed: silent,
      setSnapshotReader: silent,
      reset: silent,
    },
    onClientChanged: silent,
    onGivenUp: (roomId) => {
      state.unreachable = [roomId];
    },
    onReached: () => {
      state.unreachable = [];
    },
    onError: (error) => state.errors.push(error?.message),
    random: () => random,
  });
  opened.push(connection);
  connection.open();
  let target: LiveTarget = { streams: [stream("1")], viewerId: "me", activeRoomId: "1" };
  function want(change: Partial<LiveTarget>) {
    target = { ...target, ...change };
    connection.want(target);
  }
  const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000);
  want({});
  await pass(0);
  return {
    connection,
    built,
    attempts,
    reported,
    state,
    want,
    pass,
    rooms: () => (connection.current ? [connection.current.roomId] : []),
  };
}

test("after a reconnect the room is watched again, and its client goes on", async () => {
  const { connection, built, attempts } = await open();
  connection.watchAgain();
  expect([attempts.length, built.length, built[0]?.isOpen]).toEqual([2, 1, true]);
});

test("one client at a time, for the room on the stage", async () => {
  const { built, want, pass, rooms } = await open();
  want({ streams: [stream("1"), stream("2")] });
  await pass(0);
  expect(rooms()).toEqual(["1"]);
  want({ activeRoomId: "2" });
  await pass(0);
  expect([rooms(), built.map(({ isOpen }) => isOpen)]).toEqual([["2"], [false, true]]);
  want({ activeRoomId: null });
  await pass(0);
  expect(rooms(), "between two videos of its presenter").toEqual([]);
  want({ activeRoomId: "2" });
  await pass(0);
  want({ streams: [{ ...stream("2"), streamType: "dam" }] });
  await pass(0);
  expect(rooms()).toEqual([]);
});

test("without WebRTC a room is unreachable at once, and nobody is asked for it", async () => {
  const { attempts, state } = await open(silent, { canReceive: false });
  expect([attempts, state.unreachable]).toEqual([[], ["1"]]);
});

test("a room without a publisher is reported once, said to be unreachable after 5 attempts, and then rarely tried", async () => {
  const noPublisher = (client: FakeClient) => {
    client.join = async () => client.fail(new NoPublisherError("1", 2));
  };
  const { connection, attempts, reported, state, want, pass } = await open(noPublisher);
  want({ activeRoomId: "1" });
  await pass(29);
  expect(state.unreachable).toEqual([]);
  await pass(60);
  expect([attempts, reported, state.unreachable]).toEqual([[0, 2, 6, 14, 30, 60], ["1"], ["1"]]);

  connection.tryAgain();
  await pass(0);
  expect(attempts.at(-1)).toBe(89);
});

test("viewers come back by themselves after an outage that outlasts their attempts", async () => {
  let isDown = true;
  const { built, state, pass, rooms } = await open((client) => {
    client.join = async () => {
      if (isDown) throw new Error("The gateway is down");
    };
  });
  await pass(50);
  expect(state.unreachable).toEqual(["1"]);
  isDown = false;
  await pass(10);
  const client = built.at(-1);
  if (client) client.framesDecoded = 9;
  await pass(3);
  expect([rooms(), state.unreachable]).toEqual([["1"], []]);
});

test("a room that the gateway lost is given up at once, until the service opens it again", async () => {
  let isGone = true;
  const { connection, attempts, reported, state, pass, rooms } = await open((client) => {
    client.join = async () => {
      if (!isGone) return;
      const refusal = new Error("No such room (1) (426)");
      client.fail(refusal);
      throw refusal;
    };
  });
  await pass(60);
  expect([attempts, reported, state.unreachable]).toEqual([[0], ["1"], ["1"]]);
  isGone = false;
  connection.noteLiveness({ openedRoomId: "1" });
  await pass(0);
  expect(rooms()).toEqual(["1"]);
});

test("an attempt ends with its connection, not with its time limit", async () => {
  let isFirst = true;
  const { built, attempts, pass } = await open((client) => {
    if (isFirst) client.join = () => new Promise(silent);
    isFirst = false;
  });
  built[0]?.lose();
  await pass(2);
  expect(attempts).toEqual([0, 2]);
  const stuck = await open((client) => {
    client.join = () => new Promise(silent);
  });
  await stuck.pass(47);
  expect(stuck.attempts).toEqual([0, 47]);
});

test("a video that stops is connected anew; connections that never bring one become rare", async () => {
  const { built, attempts, state, pass } = await open();
  const [first] = built;
  if (!first) throw new Error("No client");
  first.framesDecoded = 9;
  first.reason = "media_stale";
  await pass(5);
  expect([built.length, attempts]).toEqual([2, [0, 4]]);

  for (let round = 0; round < 5; round++) {
    built.at(-1)?.lose();
    await pass(31);
  }
  expect([built.length, state.unreachable]).toEqual([7, ["1"]]);
});

test("a refused room is requested again only when the viewer asks for it", async () => {
  const { connection, attempts, state, want, pass, rooms } = await open();
  state.refusal = new Error("Guests may not watch");
  want({ streams: [stream("7")], activeRoomId: "7" });
  await pass(600);
  connection.noteLiveness({ openedRoomId: "7" });
  await pass(600);
  expect(attempts).toEqual([0, 0]);
  state.refusal = null;
  connection.tryAgain();
  await pass(0);
  expect([rooms(), attempts.length]).toEqual([["7"], 3]);

  connection.noteRefusal("7");
  await pass(600);
  expect([rooms(), attempts.length]).toEqual([[], 3]);
});

test("tokens are renewed while watching, and a refused one is not used again", async () => {
  const { built, pass } = await open();
  await pass(300);
  expect(built[0]?.token).toBe("token-2");
  let isRefused = true;
  const other = await open((client) => {
    client.join = async () => {
      if (!isRefused) return;
      client.lose();
      throw new GatewayRefusal("Unauthorized request (wrong or missing secret/token)", 403);
    };
  });
  isRefused = false;
  await other.pass(2);
  expect(other.built.map(({ token }) => token)).toEqual(["token-1", "token-2"]);
});

test("a refused PIN is replaced by the current one; the same PIN refused twice is final", async () => {
  let valid = "1";
  const { built, attempts, state, pass, rooms } = await open((client) => {
    client.join = async (pin) => {
      if (pin !== valid) throw new Error("Unauthorized (wrong pin) (433)");
    };
  });
  valid = "2";
  built[0]?.lose();
  await pass(2);
  state.pin = "2";
  await pass(4);
  expect([rooms(), attempts, state.unreachable]).toEqual([["1"], [0, 2, 6], []]);

  valid = "3";
  const last = built.at(-1);
  if (last) last.framesDecoded = 9;
  await pass(4);
  last?.lose();
  await pass(60);
  expect([attempts.slice(3), state.unreachable]).toEqual([[10, 12], ["1"]]);
});

test("a client is kept when its media has come back since the regular look", async () => {
  const { built, pass } = await open((client) => {
    client.reason = "media_stale";
    client.lookAtMedia = async () => {
      client.reason = null;
    };
  });
  await pass(5);
  expect(built.length).toBe(1);
});

test("a closed room is let go and left alone", async () => {
  const { connection, attempts, pass, rooms } = await open();
  connection.noteLiveness({ closedRoomId: "1" });
  await pass(10);
  expect([rooms(), attempts]).toEqual([[], [0]]);
});

test("looks again for a presenter whose leaving the service has not reported", async () => {
  const { built, attempts, want, pass } = await open();
  want({ activeRoomId: "1" });
  await pass(0);
  built[0]?.fail(new Error("Publisher left room 1"));
  await pass(2);
  expect(attempts).toEqual([0, 2]);
});

test("a room that closes and opens again while it is being joined is joined anew", async () => {
  let isStuck = true;
  const { connection, attempts, want, pass, rooms } = await open((client) => {
    if (isStuck) client.join = () => new Promise(silent);
  });
  isStuck = false;
  connection.noteLiveness({ closedRoomId: "1" });
  want({ streams: [] });
  want({ streams: [stream("1")] });
  connection.noteLiveness({ openedRoomId: "1" });
  await pass(1);
  expect([rooms(), attempts]).toEqual([["1"], [0, 0]]);
});

test("viewers of one gateway come back at different moments", async () => {
  const stuck = (client: FakeClient) => {
    client.join = () => Promise.reject(new Error("The gateway is down"));
  };
  const early = await open(stuck, { random: 0 });
  const late = await open(stuck, { random: 1 });
  await early.pass(4);
  expect([early.attempts, late.attempts]).toEqual([
    [0, 1.5],
    [0, 2.5],
  ]);
});

test("joins a room once there is a token, and reports only a failure that no retry can change", async () => {
  const away = await open(silent, { tokenError: testRefusal(503) });
  const refused = await open(silent, { tokenError: testRefusal(400) });
  expect([away.state.errors, refused.state.errors]).toEqual([[], ["status 400"]]);
  away.state.tokenError = null;
  refused.state.tokenError = null;
  await away.pass(2);
  expect([away.rooms(), refused.rooms(), refused.state.errors]).toEqual([
    ["1"],
    ["1"],
    ["status 400", undefined],
  ]);

  const other = await open(silent, { tokenError: testRefusal(400) });
  other.want({ streams: [{ ...stream("1"), streamType: "dam" }] });
  expect(other.state.errors, "a file needs none").toEqual(["status 400", undefined]);
});
