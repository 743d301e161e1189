import { expect, test } from "vitest";
import { effectivePrepareStatus, fileReadinessByName } from "./readiness";

const queued = (status: "uploading" | "processing") => [
  { id: "cloud", source: "box", fileName: "clip.mp4", status: "queued" } as const,
  { id: "upload", source: "local", fileName: "clip.mp4", status } as const,
];
const listed = [
  { source: "box", name: "clip.mp4", s3Key: "cloud" },
  { source: "local", name: "CLIP.mp4", s3Key: "listed" },
] as const;

test.each([
  ["a running upload decides", queued("uploading"), listed, "fallback", { isReady: false, s3Key: "upload" }],
  [
    "a playable upload is ready, and not its former version",
    queued("processing"),
    listed,
    undefined,
    { isReady: true, s3Key: "upload" },
  ],
  ["without an upload a key is enough", [], [], "fallback", { isReady: true, s3Key: "fallback" }],
  ["an unknown file", [], [], undefined, { isReady: false, s3Key: null }],
])("%s", (_rule, queue, files, fallbackKey, expected) => {
  expect(fileReadinessByName("Clip.MP4", queue, files, fallbackKey)).toEqual(expected);
});

test("a prepare status counts only for the current buffer mode", () => {
  const mode = { isPreparedInCurrentMode: false, isPreparingInCurrentMode: true };
  const statuses = (["prepared", "preparing", undefined] as const).map((status) =>
    effectivePrepareStatus(status, mode),
  );
  expect(statuses).toEqual(["not_prepared", "preparing", "not_prepared"]);
});
