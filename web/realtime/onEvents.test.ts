import { EventEmitter } from "node:events";
import { expect, it, vi } from "vitest";
import * as z from "zod/mini";
import { onMismatch } from "../lib/mismatches";
import { listOf } from "../lib/schemaFields";
import { onEvents } from "./onEvents";

it("reports each kind of broken payload once, without its values", () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const reported: string[] = [];
  onMismatch((what, problem) => reported.push(`${what}: ${problem}`));
  const socket = new EventEmitter();
  const heard: unknown[] = [];
  const schemas = { started: z.object({ roomId: z.string() }), people: listOf(z.object({ id: z.string() })) };
  onEvents(socket, schemas, {
    started: (payload) => heard.push(payload),
    people: (payload) => heard.push(payload),
  });

  for (const roomId of [4711, 4712, "r1"]) socket.emit("started", { roomId });
  for (const id of [815, 816]) socket.emit("people", [{ id }, { id: "p1" }]);

  expect(heard).toEqual([{ roomId: "r1" }, [{ id: "p1" }], [{ id: "p1" }]]);
  expect(reported).toHaveLength(2);
  expect(reported.join()).toMatch(/"started": .*roomId/s);
  expect(reported.join()).not.toMatch(/471|81[56]/);
});
