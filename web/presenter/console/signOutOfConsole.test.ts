// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { authApi } from "../../api/authApi";
import { damApi } from "../../api/damApi";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { sharedStore } from "../../stores/sharedStore";
import { dialogRegistryAtom } from "../../ui/dialogs";
import { signOutOfConsole } from "./signOutOfConsole";

it("cancels a running upload only after a question, and while the service still knows whose it is", async () => {
  const cancel = vi.spyOn(damApi, "cancelUpload").mockResolvedValue({});
  const logout = vi.spyOn(authApi, "logout").mockResolvedValue();
  uploadQueue.addToQueue({ source: "local", fileName: "reel.mov", status: "uploading" });
  const signedOut = signOutOfConsole();
  expect(cancel).not.toHaveBeenCalled();
  void sharedStore.get(dialogRegistryAtom).confirm?.onConfirm();
  await signedOut;
  expect(cancel).toHaveBeenCalledBefore(logout);
});
