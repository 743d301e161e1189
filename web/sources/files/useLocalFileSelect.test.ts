import { expect, it, vi } from "vitest";
import { damApi } from "../../api/damApi";
import { sharedStore } from "../../stores/sharedStore";
import { uploadQueueAtom } from "../../stores/uploadQueueState";
import { addLocalFiles } from "./useLocalFileSelect";

it("queues one of two files with the same name that are picked together", async () => {
  vi.spyOn(damApi, "checkFileExists").mockResolvedValue({ exists: false });
  const files = ["master.mov", "Master.mov", "trailer.mov"].map((name) => new File([], name));
  await addLocalFiles(files, { isDuplicateFile: () => false });
  const queued = sharedStore.get(uploadQueueAtom).map(({ fileName }) => fileName);
  expect(queued).toEqual(["master.mov", "trailer.mov"]);
});

it("lists all films at once, whatever the service does", async () => {
  vi.spyOn(damApi, "checkFileExists").mockReturnValue(new Promise(() => {}));
  sharedStore.set(uploadQueueAtom, []);
  await addLocalFiles([new File([], "a.mov"), new File([], "b.mov")], {});
  expect(sharedStore.get(uploadQueueAtom)).toHaveLength(2);
});
