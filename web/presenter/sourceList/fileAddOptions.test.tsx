// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { areBufferModesKnownAtom, userFileBufferModeAtom } from "../../policy/bufferState";
import { protectionSyncedAtom } from "../../policy/securityState";
import { sharedStore } from "../../stores/sharedStore";
import { addDroppedFile } from "./fileAddOptions";

it("buffers a file that was dropped before the saved buffer modes have arrived", async () => {
  window.desktopAPI = { getPathForFile: () => "/films/reel.mp4" } as unknown as DesktopApi;
  const queue = vi.spyOn(uploadQueue, "addFilesToQueue").mockReturnValue([]);
  const file = new File(["film"], "reel.mp4");
  const added = addDroppedFile(file);
  sharedStore.set(protectionSyncedAtom, true);
  sharedStore.set(userFileBufferModeAtom, "s3");
  sharedStore.set(areBufferModesKnownAtom, true);
  await added;
  expect(queue.mock.calls).toEqual([[[file], "/films/reel.mp4", false]]);
});
