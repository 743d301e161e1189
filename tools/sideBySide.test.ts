import { expect, it } from "vitest";
import { runSideBySide } from "./sideBySide";

it("starts the next job when the processor has time for it, and never more than allowed", async () => {
  const ends = new Map<string, () => void>();
  const measured: ((idleShare: number) => void)[] = [];
  const job = (name: string) => () => new Promise<void>((resolve) => void ends.set(name, resolve));
  const settle = () => new Promise(setImmediate);
  const measure = async (idleShare: number) => {
    measured.shift()?.(idleShare);
    await settle();
    return [...ends.keys()];
  };
  const end = async (name: string) => {
    ends.get(name)?.();
    ends.delete(name);
    await settle();
    return [...ends.keys()];
  };

  const idleShare = () => new Promise<number>((resolve) => void measured.push(resolve));
  const done = runSideBySide(["a", "b", "c", "d"].map(job), { idleShare, atMost: 2 });
  expect([...ends.keys()]).toEqual(["a"]);
  expect(await measure(0.05)).toEqual(["a"]);
  expect(await measure(0.5)).toEqual(["a", "b"]);
  expect(await end("a")).toEqual(["b"]);
  expect(await measure(0.5)).toEqual(["b", "c"]);
  // With nothing else running, a machine that is busy with other work must not hold up everything.
  await end("b");
  await end("c");
  expect(await measure(0.05)).toEqual(["d"]);
  await end("d");
  await done;
});
