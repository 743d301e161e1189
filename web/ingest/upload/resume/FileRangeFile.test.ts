import { expect, it, vi } from "vitest";
import type { GrantedFile } from "../../../../src/shared/desktopApi";
import { FileRangeFile, LARGEST_READ_BYTES } from "./FileRangeFile";

const SOURCE = { path: "/cuts/a b.mov", size: 200, mtimeMs: 7.5 };
const FACTS = { ...SOURCE, name: "a b.mov", type: "" };
const CONTENT = Uint8Array.from({ length: 200 }, (_, index) => index);
const readRange = async (_path: string, start: number, end: number) => CONTENT.subarray(start, end);

it("reads exactly the bytes asked for", async () => {
  const file = new FileRangeFile(FACTS, { stat: async () => SOURCE, readRange });
  const read = async (start: number, end: number) => [
    ...new Uint8Array(await file.slice(start, end).arrayBuffer()),
  ];
  expect([await read(3.9, 5), await read(-2, 999), await read(9, 2)]).toEqual([[3, 4], [198, 199], []]);
  expect(file.type).toBe("video/mp4");
});

it("reads a large file in pieces that the desktop process can send", async () => {
  const size = 2 * LARGEST_READ_BYTES + 3;
  const readRange = vi.fn(async (_path: string, start: number, end: number) =>
    new Uint8Array(end - start).fill(1 + start / LARGEST_READ_BYTES),
  );
  const file = new FileRangeFile({ ...FACTS, size }, { stat: async () => ({ ...SOURCE, size }), readRange });
  const bytes = new Uint8Array(await file.slice(0, size).arrayBuffer());
  expect(Math.max(...readRange.mock.calls.map(([, start, end]) => end - start))).toBe(LARGEST_READ_BYTES);
  const seams = [0, LARGEST_READ_BYTES - 1, LARGEST_READ_BYTES, size - 4, size - 1];
  expect([bytes.length, ...seams.map((at) => bytes[at])]).toEqual([size, 1, 1, 2, 2, 3]);
});

it.each<[string, GrantedFile | null]>([
  ["changed", { ...SOURCE, mtimeMs: 8 }],
  ["overwritten by a longer one", { ...SOURCE, size: 201 }],
  ["moved", null],
])("reads nothing more of a file that was %s since", async (_what, later) => {
  const file = new FileRangeFile(FACTS, { stat: async () => later, readRange });
  await expect(file.slice(0, 9).arrayBuffer()).rejects.toThrow(
    expect.objectContaining({ name: "NotReadableError" }),
  );
});
