import { expect, it } from "vitest";
import { runSideBySide } from "./sideBySide";

it("fills the free cores in the given order, and runs one that is too large alone", async () => {
  const ends = new Map<string, () => void>();
  const job = (name: string, cores: number) => ({
    cores,
    run: () => new Promise<void>((resolve) => void ends.set(name, resolve)),
  });
  const end = async (name: string) => {
    ends.get(name)?.();
    ends.delete(name);
    await new Promise(setImmediate);
    return [...ends.keys()];
  };
  const done = runSideBySide([job("heavy", 3), job("heavy too", 2), job("light", 1), job("huge", 9)], 4);
  expect([...ends.keys()]).toEqual(["heavy", "light"]);
  expect(await end("light")).toEqual(["heavy"]);
  expect(await end("heavy")).toEqual(["heavy too"]);
  expect(await end("heavy too")).toEqual(["huge"]);
  await end("huge");
  await done;
});
