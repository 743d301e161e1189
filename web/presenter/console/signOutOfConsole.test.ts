// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { authApi } from "../../api/authApi";
import { damApi } from "../../api/damApi";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { signOutOfConsole } from "./signOutOfConsole";

it("cancels a running upload while the service still knows whose it is", async () => {
  const cancel = vi.spyOn(damApi, "cancelUpload").mockResolvedValue({});
  const logout = vi.spyOn(authApi, "logout").mockResolvedValue();
  uploadQueue.addToQueue({ source: "local", fileName: "reel.mov", status: "uploading" });
  await signOutOfConsole();
  expect(cancel).toHaveBeenCalledBefore(logout);
});
