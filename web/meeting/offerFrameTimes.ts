import { playbackRegistry } from "../playback/sync/playbackRegistry";
import type { JanusViewerClient } from "./live/janusViewerClient";

/**
 * Lets the playback controls ask which frame of a file the live video shows. Returns the unregister
 * function.
 */
export function offerFrameTimes(roomId: string, client: JanusViewerClient): () => void {
  const { getPTS, getDisplayedPTS, getDisplayedFps, displayedFrames } = playbackRegistry;
  getPTS[roomId] = () => client.getLastSourcePTS();
  getDisplayedPTS[roomId] = () => client.getLastDisplayedPTS();
  getDisplayedFps[roomId] = () => client.getLastDisplayedFps();
  displayedFrames[roomId] = client.displayedFrames;
  const withdraw = () => {
    for (const readers of [getPTS, getDisplayedPTS, getDisplayedFps, displayedFrames]) delete readers[roomId];
    client.off("disconnected", withdraw);
  };
  client.on("disconnected", withdraw);
  return withdraw;
}
