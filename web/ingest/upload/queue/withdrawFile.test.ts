// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { selectedSourceAtom } from "../../../stores/selectedSource";
import { sharedStore } from "../../../stores/sharedStore";
import { streamingStoreActions } from "../../../streaming/store/streamingStoreActions";
import { streaming } from "../../../streaming/streaming";
import { withdrawFile } from "./withdrawFile";

it("ends the file's own presentation, but not a screen that is live beside it", async () => {
  const resetStreaming = vi.spyOn(streaming, "resetStreaming").mockResolvedValue();
  const damFile = { assetId: "a", name: "a", damType: "local" } as const;
  const select = () => streamingStoreActions.setSelectedSource({ type: "dam", damFile });

  streamingStoreActions.setPublisherRoomId("1", undefined, "browser");
  select();
  await withdrawFile("a");
  expect(sharedStore.get(selectedSourceAtom)).toBeNull();
  expect(resetStreaming).not.toHaveBeenCalled();

  streamingStoreActions.setPublisherRoomId("1", { type: "dam", damFile });
  select();
  await withdrawFile("b");
  expect(resetStreaming).not.toHaveBeenCalled();
  await withdrawFile("a");
  expect(resetStreaming).toHaveBeenCalledOnce();
});
