// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, it, vi } from "vitest";
import { damApi } from "../../api/damApi";
import { ownPresentationAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { currentWorkspaceSlugAtom, PERSONAL_WORKSPACE_SLUG } from "../../stores/workspaceState";
import { usePreparedLocalFilesSeed } from "./usePreparedLocalFilesSeed";

vi.mock("../../playback/sync/serverClock", () => ({
  serverNow: () => Number.MAX_SAFE_INTEGER,
  isServerClockSynced: () => true,
}));

function Page() {
  usePreparedLocalFilesSeed();
  return null;
}

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it("deletes an expired file after its presentation, but not between two", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  sharedStore.set(currentWorkspaceSlugAtom, PERSONAL_WORKSPACE_SLUG);
  const file = { s3Key: "film", name: "film.mp4", uploadedAt: 1, isPrepared: true };
  vi.spyOn(damApi, "getLocalFiles").mockResolvedValue([file]);
  const remove = vi.spyOn(damApi, "deleteLocalFile").mockResolvedValue({});
  await act(async () => createRoot(document.createElement("div")).render(<Page />));
  const presentFor = async (ms: number, roomId?: string) => {
    await act(async () => sharedStore.set(ownPresentationAtom, roomId ? { roomId, assetId: "film" } : null));
    await act(() => vi.advanceTimersByTimeAsync(ms));
  };
  await presentFor(29_000, "1");
  await presentFor(2_000);
  await presentFor(20_000, "2");
  expect(remove).not.toHaveBeenCalled();
  await presentFor(30_000);
  expect(remove).toHaveBeenCalledOnce();
});
