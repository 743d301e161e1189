import { joinGateway, type RoomClient } from "../gateway/roomClient";
import type { Gateway } from "../gateway/startGateway";
import type { Picture } from "./picture";
import { RTCPeerConnection, RTCVideoSink } from "./wrtc";

export interface RoomViewer {
  /** The newest decoded picture. */
  picture: Picture | undefined;
  pictures: number;
  leave(): void;
}

/** Subscribes to the first publisher of a room and decodes what it sends. */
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
  const [feed] = await gateway.listParticipants(room);
  const join = { request: "join", room, pin, ptype: "subscriber", streams: [{ feed: feed?.id }] };
  const { jsep } = await client.ask(join);
  if (!jsep) throw new Error("Nobody publishes in this room");
  await connection.setRemoteDescription(jsep);
  const answer = await connection.createAnswer();
  await connection.setLocalDescription(answer);
  await client.ask({ request: "start" }, { type: "answer", sdp: answer.sdp ?? "" });
  return viewer;
}
