import { io } from "socket.io-client";
import type { StreamEntry } from "../../../web/realtime/events/streams";

/*
 * The least that a page must do to show a meeting's 3D scene, for the bench to compare the product with. Like the
 * product, it loads the 3D code once a scene is presented. `window.turning` turns the scene with each frame.
 */

const meetingId = new URLSearchParams(location.search).get("meeting");
const socket = io({
  path: "/api/socket.io/",
  transports: ["websocket"],
  query: { meetingId, platform: "web" },
});

async function show(roomId: string): Promise<void> {
  const [{ showScene }, { viewerKey, assetId }] = await Promise.all([
    import("./showScene"),
    fetch(`/api/v1/miris/streams/${roomId}/viewer-key`).then((response) => response.json()),
  ]);
  const file = await fetch(`/local/scenes/${assetId}`, { headers: { authorization: `Bearer ${viewerKey}` } });
  await showScene(await file.arrayBuffer());
}

socket.on("stream-started", ({ roomId }: StreamEntry) => void show(roomId));
