import { expect, it, vi } from "vitest";
import * as z from "zod/mini";
import { onMismatch } from "./mismatches";
import { optional, withDefault } from "./schemaFields";

it("reports a value that was given and refused, and neither a missing one nor null", () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const reported: string[] = [];
  onMismatch((what) => reported.push(what));
  const film = z.object({ mode: optional(z.enum(["direct-playback"])), rate: withDefault(z.number(), 1) });
  for (const sent of [{}, { mode: null, rate: null }]) expect(film.parse(sent)).toEqual({ rate: 1 });
  expect(reported).toEqual([]);
  expect(film.parse({ mode: "direct", rate: "2" })).toEqual({ rate: 1 });
  expect(reported).toEqual([expect.stringContaining("direct-playback"), expect.stringContaining("number")]);
});
