// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, it, vi } from "vitest";
import { damApi } from "../../api/damApi";
import { meetingApi } from "../../api/meetingApi";
import { publisherRoomIdAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";
import { currentWorkspaceSlugAtom, PERSONAL_WORKSPACE_SLUG } from "../../stores/workspaceState";
import { ownSeat } from "../../streaming/seat/ownSeat";
import { resumeSource } from "../../streaming/sources";
import { toast } from "../../ui/toast";
import { usePreparedLocalFilesSeed } from "./usePreparedLocalFilesSeed";

vi.mock("../../playback/sync/serverClock", () => ({
  serverNow: () => Number.MAX_SAFE_INTEGER,
  isServerClockSynced: () => true,
}));

vi.hoisted(() => {
  const stored = { roomId: "1", sources: [{ streamType: "dam", assetId: "film" }], connections: ["c0"] };
  sessionStorage.setItem("publisher-seat", JSON.stringify(stored));
});

function Page() {
  usePreparedLocalFilesSeed();
  return null;
}

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it("ends the presentation of an expired file, also after a reload, before it deletes the file", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  sharedStore.set(currentWorkspaceSlugAtom, PERSONAL_WORKSPACE_SLUG);
  const file = { s3Key: "film", name: "film.mp4", uploadedAt: 1, isPrepared: true };
  vi.spyOn(damApi, "getLocalFiles").mockResolvedValue([file]);
  vi.spyOn(meetingApi, "releasePublisherSeat").mockResolvedValue();
  const warn = vi.spyOn(toast, "warning").mockReturnValue();
  const roomsAtDeletion: unknown[] = [];
  vi.spyOn(damApi, "deleteLocalFile").mockImplementation(async () => {
    roomsAtDeletion.push(sharedStore.get(publisherRoomIdAtom));
    return {} as never;
  });
  await act(async () => createRoot(document.createElement("div")).render(<Page />));
  await act(() => vi.advanceTimersByTimeAsync(1_000));
  ownSeat.resume("buffered", { sourceType: "desktop" });
  resumeSource("1", { type: "dam", damFile: { assetId: "film", name: "film.mp4", damType: "local" } });
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  expect(sharedStore.get(publisherRoomIdAtom)).toBeNull();
  expect(roomsAtDeletion).toEqual([null]);
  expect(warn).toHaveBeenCalledOnce();
});
