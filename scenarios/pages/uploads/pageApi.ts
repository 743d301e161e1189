/*
 * Gathers the stores, the upload queue, the meeting API and the socket behind one object that
 * main.tsx puts on the window. Reads go straight to sharedStore, so they give the state at the
 * moment of the call. Actions use the same store, and the mounted UploadsPage reacts to what they
 * write there.
 */
import { meetingApi } from "../../../web/api/meetingApi";
import { progressiveSessionsAtom } from "../../../web/ingest/upload/engine/progressiveSession";
import type { useProgressiveHLS } from "../../../web/ingest/upload/engine/useProgressiveHLS";
import { uploadQueue } from "../../../web/ingest/upload/queue/uploadQueue";
import { resumeBufferedUploadItem } from "../../../web/ingest/upload/resume/resumeBufferedUploadItem";
import { getSocket } from "../../../web/realtime/socket";
import { activeDamAssetIdAtom } from "../../../web/stores/activityState";
import { progressiveSeekHandlerAtom } from "../../../web/stores/progressiveSeek";
import { sharedStore } from "../../../web/stores/sharedStore";
import { uploadQueueAtom, upsertUploadItemAtom } from "../../../web/stores/uploadQueueState";
import { selectedSourceAtom } from "../../../web/streaming/store/selectedSource";

declare global {
  interface Window {
    uploads: typeof pageApi;
  }
}

/** What scenarios read and do on this page, in place of the console's file screens. */
export const pageApi = {
  progressiveHLS: undefined as ReturnType<typeof useProgressiveHLS> | undefined,

  // Copies each item without its File, which leaves the items in the store untouched.
  queue: () => sharedStore.get(uploadQueueAtom).map(({ file: _file, ...item }) => item),
  selectedAssetId: () => sharedStore.get(selectedSourceAtom)?.damFile?.assetId,
  // Counts, over all sessions together, the segments that have a local blob.
  sessionBlobs: () =>
    [...sharedStore.get(progressiveSessionsAtom).values()].flatMap(({ segments }) =>
      segments.filter(({ localBlob }) => localBlob),
    ).length,

  /** Returns the position in the playlist, or the name of the error. */
  seek: async (seconds: number) =>
    sharedStore
      .get(progressiveSeekHandlerAtom)?.(seconds)
      .then(
        ({ localPosition }) => localPosition,
        (error: Error) => error.name,
      ),

  /** Returns the room's id. */
  async present(assetId: string): Promise<string> {
    // The seat comes first: if this request is rejected, no asset becomes active and the room is
    // not told that a publisher is ready.
    const seat = await meetingApi.lockPublisherSeat({
      streamType: "dam",
      damOptions: { damType: "local", assetId },
      source: "desktop",
      forensicWatermarkEnabled: false,
      organizationId: new URLSearchParams(location.search).get("organization"),
    });
    sharedStore.set(activeDamAssetIdAtom, assetId);
    getSocket()?.emit("publisher-ready", { sourceType: "desktop" });
    return String(seat.video_room_id);
  },

  // Resolves with the acknowledgement of the command; without a socket the result is undefined and
  // nothing is sent.
  play: (roomId: string) => getSocket()?.emitWithAck("playback-command", { v: 1, roomId, action: "play" }),

  /** Returns whether the upload could be resumed. */
  async resume(assetId: string): Promise<boolean> {
    const item = await resumeBufferedUploadItem(assetId, "local");
    // Leaves before the stores are touched, so a failed resume keeps the active asset and the
    // queue as they were.
    if (!item) return false;
    sharedStore.set(activeDamAssetIdAtom, assetId);
    sharedStore.set(upsertUploadItemAtom, item);
    return true;
  },

  async add(files: File[], useDrm: boolean): Promise<void> {
    const added = await uploadQueue.addFilesToQueue(files, undefined, true);
    // Both fields go into one update, so an item doesn't stop being deferred before its DRM choice
    // is known. Items that were queued earlier keep theirs.
    for (const { id } of added) uploadQueue.updateItem(id, { useDrm, uploadDeferred: false });
  },
};
