// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { mediaPackageApi } from "../../api/mediaPackageApi";
import { sharedStore } from "../../stores/sharedStore";
import { type MediaPackageItem, mediaPackageQueueAtom } from "../../stores/uploadQueueState";
import { toast } from "../../ui/toast";
import type { ReadyItem } from "../rows/readyItem";
import { retryChannelFile } from "./channelFiles";

it("says that a failed file can't be buffered again while its channel can't be released", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  vi.spyOn(mediaPackageApi, "releaseChannel").mockRejectedValue(new TypeError("Failed to fetch"));
  const showError = vi.spyOn(toast, "error").mockReturnValue();
  const failed: MediaPackageItem = {
    ...{ id: "1", channelId: "mp-1", name: "reel.mov", status: "error" },
    file: new File([], "reel.mov"),
  };
  sharedStore.set(mediaPackageQueueAtom, [failed]);
  await retryChannelFile({ id: "mp-1", name: "reel.mov" } as ReadyItem);
  expect(showError).toHaveBeenCalledOnce();
  expect(sharedStore.get(mediaPackageQueueAtom)).toMatchObject([failed]);
});
