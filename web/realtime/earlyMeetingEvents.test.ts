/*
 * Follows one socket through a connection, a loss and a reconnection, with payloads numbered by
 * the order in which they are sent.
 */
import { EventEmitter } from "node:events";
import { expect, test } from "vitest";
import { createEarlyMeetingEvents } from "./earlyMeetingEvents";

class Socket extends EventEmitter {
  connected = true;
}

test("what came before anybody listened goes to the first listener, once, and again after a reconnection", () => {
  const socket = new Socket();
  const early = createEarlyMeetingEvents();
  const heard: string[] = [];
  const listen = (name: string) =>
    early.subscribe(socket, "permissions-update", (payload) => void heard.push(`${name} ${payload}`));

  early.follow(socket);
  socket.emit("permissions-update", 1);
  socket.emit("permissions-update", 2);
  listen("first");
  listen("second");
  // Payload 2 had replaced 1, and handing it to `first` used it up.
  expect(heard).toEqual(["first 2"]);
  socket.emit("permissions-update", 3);
  expect(heard).toEqual(["first 2", "first 3", "second 3"]);

  socket.connected = false;
  // Following a lost connection forgets which events were consumed; otherwise 4 would not be held
  // for `third`.
  early.follow(socket);
  socket.removeAllListeners();
  socket.connected = true;
  early.follow(socket);
  socket.emit("permissions-update", 4);
  listen("third");
  expect(heard.at(-1)).toBe("third 4");
});
