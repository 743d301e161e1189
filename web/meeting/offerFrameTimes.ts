import { playbackRegistry } from "../playback/sync/playbackRegistry";
import type { JanusViewerClient } from "./live/janusViewerClient";

/**
 * Lets the playback controls ask which frame of a file the live video shows. Returns the unregister
 * function.
 */
export function offerFrameTimes(roomId: string, client: JanusViewerClient): () => void {
  const { getPTS, displayedFrames } = playbackRegistry;
  getPTS[roomId] = () => client.pts.getLastSourcePTS();
  displayedFrames[roomId] = client.displayedFrames;
  const withdraw = () => {
    delete getPTS[roomId];
    delete displayedFrames[roomId];
    client.off("disconnected", withdraw);
  };
  client.on("disconnected", withdraw);
  return withdraw;
}
