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

it("deletes an expired file after its presentation, also if the page was reloaded meanwhile", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  sharedStore.set(currentWorkspaceSlugAtom, PERSONAL_WORKSPACE_SLUG);
  const file = { s3Key: "film", name: "film.mp4", uploadedAt: 1, isPrepared: true };
  vi.spyOn(damApi, "getLocalFiles").mockResolvedValue([file]);
  const remove = vi.spyOn(damApi, "deleteLocalFile").mockResolvedValue({});
  await act(async () => createRoot(document.createElement("div")).render(<Page />));
  const timePasses = () => act(() => vi.advanceTimersByTimeAsync(10_000));
  await timePasses();
  sharedStore.set(ownPresentationAtom, { roomId: "1", assetId: "film" });
  await timePasses();
  expect(remove).not.toHaveBeenCalled();
  sharedStore.set(ownPresentationAtom, null);
  await timePasses();
  expect(remove).toHaveBeenCalledOnce();
});
