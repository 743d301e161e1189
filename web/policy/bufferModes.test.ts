import { expect, test } from "vitest";
import {
  type FileBufferMode,
  type FileModeSources,
  nextFileBufferMode,
  normalizeStoredFileBufferMode,
} from "./bufferModes";

const nothing: FileModeSources = {
  isOrgWorkspace: false,
  page: null,
  user: null,
  local: "manual",
  workspaceDefault: null,
  forced: null,
};

test.each<[rule: string, known: Partial<FileModeSources>, mode: FileBufferMode]>([
  ["nothing known is real time", {}, "manual"],
  [
    "the workspace's default goes before a browser that never chose",
    { workspaceDefault: "mediapackage" },
    "mediapackage",
  ],
  ["a browser's choice goes before the default", { local: "s3", workspaceDefault: "mediapackage" }, "s3"],
  ["the saved choice goes before the browser's", { user: "manual", local: "s3" }, "manual"],
  [
    "an organisation ignores saved choices",
    { isOrgWorkspace: true, user: "s3", workspaceDefault: "mediapackage" },
    "mediapackage",
  ],
  [
    "an organisation keeps a choice made on this page",
    { isOrgWorkspace: true, page: "manual", workspaceDefault: "s3" },
    "manual",
  ],
  ["DRM moves a real-time choice to buffering", { user: "manual", forced: "s3" }, "s3"],
  ["DRM keeps the buffering that was chosen", { user: "mediapackage", forced: "s3" }, "mediapackage"],
  ["the forensic watermark needs real time", { user: "s3", forced: "manual" }, "manual"],
])("%s", (_rule, known, mode) => expect(nextFileBufferMode({ ...nothing, ...known })).toBe(mode));

test("reads the words that older pages stored, and no others", () => {
  const words = ["standard", "never", "mediapackage", "no_cache", "", null];
  expect(words.map(normalizeStoredFileBufferMode)).toEqual([
    "s3",
    "manual",
    "mediapackage",
    null,
    null,
    null,
  ]);
});
