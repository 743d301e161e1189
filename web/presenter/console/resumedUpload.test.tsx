// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, it, vi } from "vitest";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import { damApi } from "../../api/damApi";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { keepUploadRecords } from "../../ingest/upload/resume/keepUploadRecords";
import { connectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { userCell } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { currentWorkspaceSlugAtom, PERSONAL_WORKSPACE_SLUG } from "../../stores/workspaceState";
import { ownSeat } from "../../streaming/seat/ownSeat";
import { useResumePresentation } from "./useResumePresentation";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

vi.hoisted(() => {
  const stat = async () => ({ path: "/film.mp4", size: 200, mtimeMs: 8 });
  window.desktopAPI = {
    files: { stat },
    streaming: { stopJanusPublishing: async () => ({ success: true }) },
  } as unknown as DesktopApi;
  const seat = { roomId: "1", sources: [{ streamType: "dam", assetId: "film" }], connections: ["c0"] };
  localStorage.setItem("publisher-seat", JSON.stringify(seat));
  const file = { fileName: "film.mp4", fileType: "", path: "/film.mp4", size: 200, mtimeMs: 7 };
  const progress = { pdtAnchorEpochMs: 1, totalChunks: 40, anchor: 0, segments: "0-2", thumbs: "0" };
  const upload = { v: 1, assetId: "film", owner: "me ", ...file, ...progress };
  sessionStorage.setItem("publisher-buffered-upload", JSON.stringify([upload]));
});

function Console() {
  useResumePresentation();
  return null;
}

afterEach(() => void vi.unstubAllGlobals());

it("ends a presentation after a reload if its film was changed before all of it was uploaded", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.spyOn(damApi, "getLocalFiles").mockResolvedValue([]);
  sharedStore.set(currentWorkspaceSlugAtom, PERSONAL_WORKSPACE_SLUG);
  sharedStore.set(userCell, { id: "me", email: "" });
  const end = keepUploadRecords();
  expect(uploadQueue.getItemById("film")).not.toBeNull();
  connectWebSocket("me");
  await act(async () => createRoot(document.createElement("div")).render(<Console />));
  testSocket().open("c1");
  const damMetadata = { assetId: "film", damType: "local" };
  const streams = [{ roomId: "1", userId: "me", streamType: "dam", damMetadata }];
  testSocket().emit("streams-sync", { type: "full", streams });
  await vi.waitFor(() => expect(ownSeat.hasLeftover()).toBe(false));
  expect(ownSeat.record()).toBeNull();
  end();
});
