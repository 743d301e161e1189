import { setTimeout as sleep } from "node:timers/promises";
import { joinGateway, type RoomClient } from "../gateway/roomClient";
import type { Gateway } from "../gateway/startGateway";
import type { Picture } from "./picture";
import { RTCPeerConnection, RTCVideoSink } from "./wrtc";

const PUBLISHER_TIMEOUT_MS = 10_000;

export interface RoomViewer {
  /** The newest decoded frame. */
  picture: Picture | undefined;
  pictures: number;
  leave(): void;
}

/** Subscribes to the first publisher of a room and decodes what it sends. It strips no trailers, so it can't decode a file. */
export async function watchRoom(gateway: Gateway, room: number, pin: string): Promise<RoomViewer> {
  const client: RoomClient = await joinGateway(gateway.wsUrl, gateway.signToken());
  const connection = new RTCPeerConnection({ iceServers: [] });
  let sink: InstanceType<typeof RTCVideoSink> | undefined;
  const viewer: RoomViewer = {
    picture: undefined,
    pictures: 0,
    leave() {
      sink?.stop(); // a sink that still listens keeps the process running
      connection.close();
      client.leave();
    },
  };
  connection.ontrack = ({ track }) => {
    if (track.kind !== "video") return;
    sink = new RTCVideoSink(track);
    sink.onframe = ({ frame }: { frame: Picture }) => {
      viewer.picture = frame;
      viewer.pictures++;
    };
  };
  connection.onicecandidate = ({ candidate }) => client.trickle(candidate?.toJSON() as never);
  const feed = await firstPublisher(gateway, room);
  const join = { request: "join", room, pin, ptype: "subscriber", streams: [{ feed }] };
  const { jsep } = await client.ask(join);
  if (!jsep) throw new Error("The room offered nothing to watch");
  await connection.setRemoteDescription(jsep);
  const answer = await connection.createAnswer();
  await connection.setLocalDescription(answer);
  await client.ask({ request: "start" }, { type: "answer", sdp: answer.sdp ?? "" });
  return viewer;
}

/** A publisher is in the room before its media is; only then can others subscribe. */
async function firstPublisher(gateway: Gateway, room: number): Promise<number> {
  for (const startedAt = Date.now(); Date.now() - startedAt < PUBLISHER_TIMEOUT_MS; await sleep(50)) {
    const publisher = (await gateway.listParticipants(room)).find(({ isPublishing }) => isPublishing);
    if (publisher) return publisher.id;
  }
  throw new Error("Nobody publishes in this room");
}
