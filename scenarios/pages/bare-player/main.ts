import workerPath from "hls.js/dist/hls.worker.js?url";
import { io } from "socket.io-client";
import { recordPositionAt } from "../../../web/playback/sync/playbackRecord";
import type { DamMetadata } from "../../../web/realtime/events/files";
import type { PlaybackRecord } from "../../../web/realtime/events/playback";

/*
 * The least that a page must do to follow a room's file, for the bench to compare the product with. It
 * trusts the computer's clock and corrects no drift. Like the product, it loads hls.js once a file is listed.
 */

const meetingId = new URLSearchParams(location.search).get("meeting");
const video = document.querySelector("video") as HTMLVideoElement;
const socket = io({
  path: "/api/socket.io/",
  transports: ["websocket"],
  query: { meetingId, platform: "web" },
});

function follow(record: PlaybackRecord): void {
  if (record.state === "playing") void video.play();
  else video.pause();
  video.currentTime = recordPositionAt(record, Date.now());
}

async function watch(roomId: string): Promise<void> {
  socket.emit("watch-stream", { roomId });
  const [{ default: Hls }, { record }, { manifestUrls, drmConfig }] = await Promise.all([
    import("hls.js"),
    socket.emitWithAck("playback-command", { v: 1, roomId, action: "sync" }),
    admission(roomId),
  ]);
  const hls = new Hls({
    // hls.js demuxes in a worker by default, but its ES module build has to be told where that is.
    workerPath,
    startPosition: recordPositionAt(record, Date.now()),
    ...(drmConfig?.widevine && {
      emeEnabled: true,
      drmSystems: { "com.widevine.alpha": { licenseUrl: licenseUrl(drmConfig.widevine.licenseUrl, roomId) } },
    }),
  });
  hls.attachMedia(video);
  hls.loadSource(manifestUrls?.high ?? "");
  if (record.state === "playing") void video.play();
  socket.on("playback-record", follow);
}

const licenseUrl = (url: string, room: string) =>
  `/api/v1/drm/license?${new URLSearchParams({ url, meeting: meetingId ?? "", room })}`;

/** Resolves with the file's description once the media cookie is set. */
async function admission(roomId: string): Promise<DamMetadata> {
  const { damMetadata } = await new Promise<{ damMetadata: DamMetadata }>((resolve) =>
    socket.once("stream-ready", resolve),
  );
  await fetch("/api/v1/dam/playback-cookie", {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({ roomId, meetingId }),
  });
  return damMetadata;
}

socket.once("streams-sync", ({ streams }) => void watch(streams[0].roomId));
socket.emit("request-streams-sync", {});
