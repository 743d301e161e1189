// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { damApi } from "../../../api/damApi";
import { heldRoomAtom } from "../../../stores/activityState";
import { isLossAcceptedAtom } from "../../../stores/loss";
import { sharedStore } from "../../../stores/sharedStore";
import { uploadQueue } from "./uploadQueue";
import { leaveUploads } from "./useUploadCancelOnUnload";

it.each([
  ["spares the film on air", { cancelled: ["other"] }],
  ["cancels all once somebody was asked", { isAccepted: true, cancelled: ["on air", "other"] }],
  ["leaves all to the reload of the desktop app", { desktopAPI: {}, cancelled: [] }],
])("%s", (_rule, { isAccepted = false, desktopAPI, cancelled }: Case) => {
  vi.stubGlobal("desktopAPI", desktopAPI);
  const cancel = vi.spyOn(damApi, "cancelUpload").mockClear().mockResolvedValue({});
  for (const id of ["on air", "other"])
    uploadQueue.addToQueue({ id, source: "local", fileName: `${id}.mp4`, status: "processing" });
  const damFile = { assetId: "on air", name: "on air.mp4", damType: "local" } as const;
  sharedStore.set(heldRoomAtom, { roomId: "1", pipeline: "buffered", source: { type: "dam", damFile } });
  sharedStore.set(isLossAcceptedAtom, isAccepted);
  leaveUploads();
  expect(cancel.mock.calls.map(([{ s3Key }]) => s3Key)).toEqual(cancelled);
});

interface Case {
  isAccepted?: boolean;
  desktopAPI?: object;
  cancelled: string[];
}
