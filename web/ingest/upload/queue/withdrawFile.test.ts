// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { atom, sharedStore } from "../../../stores/sharedStore";
import { addOwnPresentation } from "../../../streaming/store/liveState";
import { selectedSourceAtom } from "../../../streaming/store/selectedSource";
import { streamingStoreActions } from "../../../streaming/store/streamingStoreActions";
import { streaming } from "../../../streaming/streaming";
import { withdrawFile } from "./withdrawFile";

it("ends the file's own presentation, but not a screen that is live beside it", async () => {
  const isScreenLiveAtom = atom(false);
  addOwnPresentation({ isLiveAtom: isScreenLiveAtom, stop: async () => {} });
  const resetStreaming = vi.spyOn(streaming, "resetStreaming").mockResolvedValue();
  const damFile = { assetId: "a", name: "a", damType: "local" } as const;
  const select = () => streamingStoreActions.setSelectedSource({ type: "dam", damFile });

  sharedStore.set(isScreenLiveAtom, true);
  select();
  await withdrawFile("a");
  expect(sharedStore.get(selectedSourceAtom)).toBeNull();
  expect(resetStreaming).not.toHaveBeenCalled();

  sharedStore.set(isScreenLiveAtom, false);
  streamingStoreActions.setPublisherRoomId("1", damFile);
  select();
  await withdrawFile("b");
  expect(resetStreaming).not.toHaveBeenCalled();
  await withdrawFile("a");
  expect(resetStreaming).toHaveBeenCalledOnce();
});
