import { expect, it, vi } from "vitest";
import * as z from "zod/mini";
import { onMismatch } from "../lib/mismatches";
import { listOf } from "../lib/schemaFields";
import { participantEvents } from "./events/participants";
import { deliver, forgetUnheard, hear } from "./hear";

it("reports each kind of broken payload once, without its values", () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const reported: string[] = [];
  onMismatch((what, problem) => reported.push(`${what}: ${problem}`));
  const heard: unknown[] = [];
  const toPage = { started: z.object({ roomId: z.string() }), people: listOf(z.object({ id: z.string() })) };
  hear({ toPage }, { started: (payload) => heard.push(payload), people: (payload) => heard.push(payload) });

  for (const roomId of [4711, 4712, "r1"]) deliver("started", { roomId });
  for (const id of [815, 816]) deliver("people", [{ id }, { id: "p1" }]);

  expect(heard).toEqual([{ roomId: "r1" }, [{ id: "p1" }], [{ id: "p1" }]]);
  expect(reported).toHaveLength(2);
  expect(reported.join()).toMatch(/"started": .*roomId/s);
  expect(reported.join()).not.toMatch(/471|81[56]/);
});

it("tells all parts of a view what came before it, once, and nothing of a former connection", async () => {
  const heard: string[] = [];
  const listen = (name: string) =>
    hear(participantEvents, { "permissions-update": ({ seq }) => void heard.push(`${name} ${seq}`) });
  const tell = (seq: number) => deliver("permissions-update", { seq });

  tell(1);
  tell(2);
  // React's StrictMode begins everything twice.
  listen("first")();
  const ends = [listen("first"), listen("second")];
  await Promise.resolve();
  expect(heard).toEqual(["first 2", "second 2"]);
  listen("late")();
  await Promise.resolve();
  expect(heard).toHaveLength(2);

  for (const end of ends) end();
  tell(3);
  forgetUnheard();
  listen("next");
  await Promise.resolve();
  expect(heard).toHaveLength(2);
});
