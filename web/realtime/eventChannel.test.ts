/*
 * Drives the event channel with fake sockets and fake timers, to pin when it reuses or replaces a
 * connection, what its followers are told, and who is in charge of reconnecting. Each test opens
 * its own channel, asks for a connection through `ensure`, and then plays the service's part by
 * raising events on the socket that the channel created.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type ChannelQuery, createEventChannel } from "./eventChannel";
import type { ServiceSocket } from "./serviceSocket";

/**
 * Keeps one handler per event, so a later registration replaces an earlier one. Events of the
 * manager share the map under an `io ` prefix, which is why tests raise `io ping`.
 */
class FakeSocket {
  active = true;
  connected = false;
  connects = 0;
  io = {
    on: (event: string, handler: () => void) => this.on(`io ${event}`, handler),
    reconnection: vi.fn(),
    engine: undefined,
  };
  private readonly handlers = new Map<string, (value?: unknown) => void>();
  on(event: string, handler: (value?: unknown) => void) {
    this.handlers.set(event, handler);
  }
  raise(event: string, value?: unknown) {
    this.handlers.get(event)?.(value);
  }
  connect() {
    this.connects += 1;
  }
  disconnect = vi.fn();
}

function openChannel() {
  const sockets: FakeSocket[] = [];
  const channel = createEventChannel({
    createSocket: () => {
      const socket = new FakeSocket();
      sockets.push(socket);
      return socket as unknown as ServiceSocket;
    },
    subscribeToTicks: () => () => {},
    // A fixed value makes the retry waits exact enough to compare.
    random: () => 0.5,
  });
  return { channel, sockets };
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.spyOn(console, "info").mockImplementation(() => {});
});
afterEach(() => void vi.useRealTimers());

test.each<[rule: string, asked: [userId: string, meetingId?: string][], opened: number]>([
  ["callers without a meeting share", [["ann"], ["ann"]], 1],
  ["a meeting rebuilds a connection that has none", [["ann"], ["ann", "m1"]], 2],
  ["the same meeting is reused, also by a caller without one", [["ann", "m1"], ["ann", "m1"], ["ann"]], 1],
  [
    "another meeting rebuilds",
    [
      ["ann", "m1"],
      ["ann", "m2"],
    ],
    2,
  ],
  ["another person rebuilds", [["guest_1", "m1"], ["ann"]], 2],
])("%s", (_rule, asked, opened) => {
  const { channel, sockets } = openChannel();
  for (const [userId, meetingId] of asked) {
    const query: ChannelQuery | undefined = meetingId ? { meetingId } : undefined;
    channel.ensure(userId, query);
  }
  expect(sockets).toHaveLength(opened);
  // Besides the number of connections, this checks that each replaced one was closed and the
  // current one was not.
  expect(sockets.filter((socket) => socket.disconnect.mock.calls.length === 0)).toHaveLength(1);
});

test("whoever follows the channel has a new connection before it opens", () => {
  const { channel, sockets } = openChannel();
  const followed: (ServiceSocket | null)[] = [];
  channel.onChange((socket) => followed.push(socket));
  channel.ensure("ann");
  channel.ensure("ann", { meetingId: "m1" });
  // The first null comes at once on subscribing, the second between the old connection and its
  // replacement.
  expect(followed).toEqual([null, sockets[0], null, sockets[1]]);
});

test("a connection that dies in silence was heard at its last ping, whatever is sent afterwards", () => {
  const { channel, sockets } = openChannel();
  channel.ensure("ann");
  sockets[0]?.raise("connect");
  vi.advanceTimersByTime(10_000);
  sockets[0]?.raise("io ping");
  // The ping comes at 10 s and the loss is noticed at 25 s; the channel must still name the
  // former.
  const heardAt = Date.now();
  vi.advanceTimersByTime(15_000);
  sockets[0]?.raise("disconnect", "ping timeout");
  expect(channel.heardAt()).toBe(heardAt);
});

const refuse = (socket: FakeSocket) => socket.raise("connect_error", new Error("unauthorized"));
const dismiss = (socket: FakeSocket) => {
  socket.raise("connect");
  socket.raise("disconnect", "io server disconnect");
};

test.each([
  ["refused handshake", refuse],
  ["connection that the service dismisses at once", dismiss],
])("a %s is tried again with growing waits, until the channel is closed", (_what, fail) => {
  const { channel, sockets } = openChannel();
  channel.ensure("ann");
  const socket = sockets[0] as FakeSocket;
  const waits: number[] = [];
  for (let refusal = 0; refusal < 5; refusal += 1) {
    // An inactive socket is one that the Socket.IO client won't reconnect by itself, so the
    // channel has to call `connect`.
    socket.active = false;
    fail(socket);
    const [before, connects] = [Date.now(), socket.connects];
    // Advances in half seconds until the channel connects again; the limit of a minute keeps a
    // missing retry from looping forever.
    while (socket.connects === connects && Date.now() < before + 60_000) vi.advanceTimersByTime(500);
    waits.push(Date.now() - before);
  }
  // The wait doubles up to a ceiling of 5 s. In the dismissed case a `connect` precedes each
  // failure, so opening alone must not reset the wait.
  expect(waits).toEqual([1000, 2000, 4000, 5000, 5000]);

  socket.raise("connect");
  // Ten seconds of standing connection do reset it: the next retry comes after 1 s instead of 5.
  vi.advanceTimersByTime(10_000);
  socket.raise("disconnect", "io server disconnect");
  const connects = socket.connects;
  vi.advanceTimersByTime(1000);
  expect(socket.connects, "after a connection that lasted").toBe(connects + 1);

  // Leaves a retry pending, which `disconnect` must cancel.
  fail(socket);
  channel.disconnect();
  expect(vi.getTimerCount()).toBe(0);
});

test("a lost connection is left to the client's own reconnection", () => {
  const { channel, sockets } = openChannel();
  channel.ensure("ann");
  const states: boolean[] = [];
  channel.onChange(() => states.push(channel.isConnected()));
  sockets[0]?.raise("connect");
  sockets[0]?.raise("connect_error", new Error("websocket error"));
  // The socket is still `active` here, so a timer of the channel's own would compete with the
  // client's reconnection.
  expect(vi.getTimerCount()).toBe(0);
  // The first entry is the call made on subscribing, before the connection opens.
  expect(states).toEqual([false, true, false]);
});
