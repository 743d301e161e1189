import { expect, it, vi } from "vitest";
import { damApi } from "../../api/damApi";
import { sharedStore } from "../../stores/sharedStore";
import { uploadQueueAtom } from "../../stores/uploadQueueState";
import { toast } from "../../ui/toast";
import { addLocalFiles } from "./useLocalFileSelect";

it("queues one of two files with the same name that are picked together", async () => {
  vi.spyOn(damApi, "checkFileExists").mockResolvedValue({ exists: false });
  const files = ["master.mov", "Master.mov", "trailer.mov"].map((name) => new File([], name));
  await addLocalFiles(files, { isDuplicateFile: () => false });
  const queued = sharedStore.get(uploadQueueAtom).map(({ fileName }) => fileName);
  expect(queued).toEqual(["master.mov", "trailer.mov"]);
});

it("says which files were not added once the service can't be asked", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const shown = vi.spyOn(toast, "error").mockReturnValue();
  vi.spyOn(damApi, "checkFileExists")
    .mockResolvedValueOnce({ exists: false })
    .mockRejectedValue(new Error("away"));
  const files = ["a.mov", "b.mov", "c.mov", "d.mov"].map((name) => new File([], name));
  await addLocalFiles(files, {});
  expect(shown.mock.calls.map(([text]) => text)).toEqual(['Couldn\'t add "b.mov" and 2 more']);
});
