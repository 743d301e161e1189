// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, it, onTestFinished, vi } from "vitest";
import { damApi } from "../../api/damApi";
import { meetingApi } from "../../api/meetingApi";
import { serverNow } from "../../playback/sync/serverClock";
import { connectWebSocket, disconnectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { publisherRoomIdAtom } from "../../stores/activityState";
import { ownPresentationAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { noteReplaced } from "../../stores/uploadedVersions";
import { currentWorkspaceSlugAtom, PERSONAL_WORKSPACE_SLUG } from "../../stores/workspaceState";
import { ownSeat } from "../../streaming/seat/ownSeat";
import { resumeSource } from "../../streaming/sources";
import { setSelectedSource } from "../../streaming/store/presentationSetters";
import { toast } from "../../ui/toast";
import { damSourceOf } from "./damFileSelection";
import { isCalledFormerAtom, readyLocalFilesAtom, selectedLocalAssetIdAtom } from "./storedLocalFiles";
import { usePreparedLocalFilesSeed } from "./usePreparedLocalFilesSeed";

vi.mock("../../playback/sync/serverClock", () => ({
  serverNow: () => Number.MAX_SAFE_INTEGER,
  isServerClockSynced: () => true,
}));

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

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

it("calls a film a former version while another page uploads the next one, and then selects that", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  sharedStore.set(currentWorkspaceSlugAtom, PERSONAL_WORKSPACE_SLUG);
  const file = { s3Key: "former", name: "film.mp4", uploadedAt: serverNow() - 1, isPrepared: true };
  const list = vi.spyOn(damApi, "getLocalFiles").mockResolvedValue([file]);
  connectWebSocket("iris");
  onTestFinished(disconnectWebSocket);
  testSocket().open("a");
  const root = createRoot(document.createElement("div"));
  await act(async () => root.render(<Page />));
  const isCalledFormer = () =>
    sharedStore.get(readyLocalFilesAtom).map((one) => sharedStore.get(isCalledFormerAtom)(one));
  expect(isCalledFormer()).toEqual([false]);
  list.mockResolvedValue([file, { ...file, s3Key: "next", uploadedAt: serverNow(), isPrepared: false }]);
  await act(async () => testSocket().emit("dam-playback-ready", { assetId: "next", damType: "local" }));
  expect(isCalledFormer()).toEqual([true]);

  vi.spyOn(damApi, "deleteLocalFile").mockReset().mockResolvedValue({});
  noteReplaced("former");
  sharedStore.set(ownPresentationAtom, null);
  setSelectedSource(damSourceOf("local", { id: "former", name: "film.mp4" }));
  list.mockResolvedValue([file, { ...file, s3Key: "next", uploadedAt: serverNow() }]);
  await act(async () => testSocket().emit("dam-prepare-complete", { assetId: "next", damType: "local" }));
  expect(sharedStore.get(selectedLocalAssetIdAtom)).toBe("next");
  await act(async () => root.unmount());
});
