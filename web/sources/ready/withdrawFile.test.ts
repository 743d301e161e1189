// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { activeDamAssetIdAtom } from "../../stores/activityState";
import { atom, sharedStore } from "../../stores/sharedStore";
import { addOwnPresentation } from "../../streaming/store/liveState";
import { selectedSourceAtom } from "../../streaming/store/selectedSource";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { streaming } from "../../streaming/streaming";
import { damSourceOf } from "../files/damFileSelection";
import { withdrawFile } from "./withdrawFile";

it("ends the file's own presentation, but not a screen that is live beside it", async () => {
  const isScreenLiveAtom = atom(false);
  addOwnPresentation({ isLiveAtom: isScreenLiveAtom, stop: async () => {} });
  const clearSource = vi.spyOn(streaming, "clearSource").mockResolvedValue();
  const select = () => streamingStoreActions.setSelectedSource(damSourceOf("local", { id: "a", name: "a" }));

  sharedStore.set(isScreenLiveAtom, true);
  select();
  await withdrawFile("a");
  expect(sharedStore.get(selectedSourceAtom)).toBeNull();
  expect(clearSource).not.toHaveBeenCalled();

  sharedStore.set(isScreenLiveAtom, false);
  sharedStore.set(activeDamAssetIdAtom, "a");
  select();
  await withdrawFile("b");
  expect(clearSource).not.toHaveBeenCalled();
  await withdrawFile("a");
  expect(clearSource).toHaveBeenCalledOnce();
});
