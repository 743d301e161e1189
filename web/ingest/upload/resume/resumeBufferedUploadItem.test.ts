// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import type { GrantedFile } from "../../../../src/shared/desktopApi";
import { LARGEST_READ_BYTES, resumeBufferedUploadItem } from "./resumeBufferedUploadItem";
import { resumeSeekTarget } from "./resumeRecord";

const SOURCE = { path: "/cuts/a b.mov", size: 200, mtimeMs: 7.5 };
const RECORD = {
  ...{ v: 1, assetId: "a b.mov", fileName: "a b.mov", fileType: "", ...SOURCE, pdtAnchorEpochMs: 1 },
  ...{ totalChunks: 40, anchor: 10, segments: "10-20", thumbs: "10", drm: true, wasDrmDefault: true },
};
const CONTENT = Uint8Array.from({ length: 200 }, (_, index) => index);

const resume = (change: object = {}, stat = async (): Promise<GrantedFile | null> => SOURCE) =>
  resumeBufferedUploadItem("a_b", "local", {
    storage: { read: () => JSON.stringify([{ ...RECORD, ...change }]), write() {} },
    files: { stat, readRange: async (_path, start, end) => CONTENT.subarray(start, end) },
  });

it.each<[string, object, GrantedFile?]>([
  ["no-state", { v: 2 }],
  ["no-state", { assetId: "c" }],
  ["not-planned", { totalChunks: 0 }],
  ["nothing-uploaded", { totalChunks: 10 }],
  ["source file missing or changed", {}, { ...SOURCE, mtimeMs: 8 }],
  ["source file missing or changed", {}, { ...SOURCE, size: 201 }],
])("does not resume: %s", async (reason, change, stat = SOURCE) => {
  const info = vi.spyOn(console, "info");
  expect(await resume(change, async () => stat)).toBeNull();
  expect(info).toHaveBeenCalledWith(`[BufferedUploadResume] not resuming a_b: ${reason}`);
});

it("goes on with a file that is away for now, such as one on a network drive", async () => {
  expect(await resume({}, async () => null)).toMatchObject({ id: "a_b" });
});

it("rebuilds the item, with a file that reads exactly the bytes asked for", async () => {
  const item = await resume();
  expect(item).toMatchObject({
    id: "a_b",
    useDrm: true,
    wasDrmDefault: true,
    file: { type: "video/mp4" },
    resume: { source: SOURCE },
  });
  const read = async (start: number, end: number) => [
    ...new Uint8Array((await item?.file?.slice(start, end).arrayBuffer()) ?? []),
  ];
  expect([await read(3.9, 5), await read(-2, 999), await read(9, 2)]).toEqual([[3, 4], [198, 199], []]);
});

it("reads a large file in pieces that the desktop process can send", async () => {
  const size = 2 * LARGEST_READ_BYTES + 3;
  const source = { ...SOURCE, size };
  const readRange = vi.fn(async (_path: string, start: number, end: number) =>
    new Uint8Array(end - start).fill(1 + start / LARGEST_READ_BYTES),
  );
  const item = await resumeBufferedUploadItem("a_b", "local", {
    storage: { read: () => JSON.stringify([{ ...RECORD, size }]), write() {} },
    files: { stat: async () => source, readRange },
  });
  const bytes = new Uint8Array((await item?.file?.slice(0, size).arrayBuffer()) ?? []);
  expect(Math.max(...readRange.mock.calls.map(([, start, end]) => end - start))).toBe(LARGEST_READ_BYTES);
  const seams = [0, LARGEST_READ_BYTES - 1, LARGEST_READ_BYTES, size - 4, size - 1];
  expect([bytes.length, ...seams.map((at) => bytes[at])]).toEqual([size, 1, 1, 2, 2, 3]);
});

it.each<[string, GrantedFile | null]>([
  ["changed", { ...SOURCE, mtimeMs: 8 }],
  ["moved", null],
])("reads nothing more of a file that was %s since", async (_what, later) => {
  const stat = vi.fn(async (): Promise<GrantedFile | null> => SOURCE);
  const item = await resume({}, stat);
  stat.mockResolvedValue(later);
  await expect(item?.file?.slice(0, 9).arrayBuffer()).rejects.toThrow(
    expect.objectContaining({ name: "NotReadableError" }),
  );
});

it.each<[string, number, number | undefined]>([
  ["10-20", 10, 11],
  ["0-20", 10, undefined],
  ["39", 39, 39],
  ["5-9", 0, undefined],
])("with segments %s and anchor %i, seeks to %s", async (segments, anchor, target) => {
  const state = (await resume({ segments, anchor }))?.resume;
  expect(state && resumeSeekTarget(state)).toBe(target);
});
