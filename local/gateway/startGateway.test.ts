/*
 * Runs a real gateway and checks who gets in, what a client may do in a room, and what survives a
 * crash or a restart. The tests share one gateway and one room and depend on their order: the
 * crash leaves the room in place for the restart test, which finally destroys it.
 */
import { once } from "node:events";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { joinGateway } from "./roomClient";
import { type Gateway, startGateway } from "./startGateway";

let gateway: Gateway;
let room: number;

beforeAll(async () => {
  gateway = await startGateway();
  room = await gateway.createRoom({ pin: "4242" });
});
afterAll(() => gateway.stop());

test("only a token that the gateway's owner signed, and that still holds, lets a client in", async () => {
  const unauthorized = "Unauthorized request (wrong or missing secret/token) (code: 403)";
  // A token begins with its expiry in seconds, so turning the leading 1 into a 2 claims a later
  // expiry under a signature made for the old one.
  const forged = gateway.signToken().replace(/^\d/, "2");
  // The last token is signed correctly but expired a second ago.
  for (const token of [undefined, "anything", forged, gateway.signToken(-1)]) {
    await expect(joinGateway(gateway.wsUrl, token)).rejects.toThrow(unauthorized);
  }
});

test("the room opens with its PIN alone, and a client can make no room of its own", async () => {
  const client = await joinGateway(gateway.wsUrl, gateway.signToken());
  const join = { request: "join", room, ptype: "publisher" };
  const outcome = async (body: Record<string, unknown>) => (await client.ask(body)).plugindata?.data;
  // A refused join leaves the handle free, so the same client can try again until the PIN is
  // right.
  expect(await outcome(join)).toMatchObject({ error_code: 429 });
  expect(await outcome({ ...join, pin: "4243" })).toMatchObject({ error_code: 433 });
  expect(await outcome({ ...join, pin: "4242" })).toMatchObject({ videoroom: "joined", room });
  expect(await outcome({ request: "create", room: 5 })).toMatchObject({ error: expect.any(String) });
  client.leave();
});

test("a client neither finds rooms nor rules one, and can't have its video sent elsewhere", async () => {
  const client = await joinGateway(gateway.wsUrl, gateway.signToken());
  const outcome = async (body: Record<string, unknown>) => (await client.ask(body)).plugindata?.data;
  expect(await outcome({ request: "list" })).toMatchObject({ list: [] });
  const feed = { publisher_id: 1, host: "127.0.0.1", streams: [{ mid: "0", port: 5004 }] };
  for (const request of ["rtp_forward", "kick", "enable_recording", "edit", "destroy"]) {
    // One body carries the fields of all five requests, and comparing the request's name along
    // with the refusal shows which one failed.
    const refusal = await outcome({ request, room, ...feed, id: 1, record: true, new_pin: "" });
    expect([request, refusal]).toEqual([request, expect.objectContaining({ error_code: 429 })]);
  }
  client.leave();
});

test("a gateway that dies is reported and started again, with its rooms", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  gateway.process.kill("SIGKILL");
  await once(gateway.process, "exit");
  // The request waits for the new gateway, and its refusal proves that the room was made again
  // there.
  await expect(gateway.createRoom({ room })).rejects.toThrow(/already exists/);
  expect(warn.mock.calls).toEqual([[expect.stringContaining("gateway has ended (SIGKILL)")]]);
});

test("a restarted gateway is back at the same URL with the same rooms", async () => {
  await gateway.restart();
  expect(await gateway.listParticipants(room)).toEqual([]);
  // An empty list of participants also stands for a missing room; only this result shows that the
  // room came back.
  expect(await gateway.destroyRoom(room)).toBe(true);
  expect(await gateway.destroyRoom(room)).toBe(false);
  expect(await gateway.listParticipants(room)).toEqual([]);
});
