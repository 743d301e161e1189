/*
 * Publishes numbered pictures into a gateway room with few steps: join, offer, configure, answer,
 * then a timer that hands frames to the video output. A refused join or a missing answer throws
 * before the timer starts, so a returned stop function means that frames are flowing.
 */
import { joinGateway } from "../gateway/roomClient";
import type { Gateway } from "../gateway/startGateway";
import { drawTestPicture } from "./testPicture";
import { openPeerConnection } from "./wrtc";

const SIZE = { width: 1280, height: 720 };
const FRAME_MS = 1000 / 30;

export const numberedFrames =
  (size = SIZE) =>
  (number: number) =>
    drawTestPicture(size, number);

/** A minimal publisher: a video track, an offer, an answer. Returns the stop function. */
export async function publishBarely(
  gateway: Gateway,
  room: number,
  pin: string,
  frameAt = numberedFrames(),
): Promise<() => void> {
  const client = await joinGateway(gateway.wsUrl, gateway.signToken());
  const joined = await client.ask({ request: "join", room, pin, ptype: "publisher", display: "Bare" });
  if (joined.plugindata?.data.error) throw new Error(String(joined.plugindata.data.error));
  const { connection, output } = openPeerConnection([]);
  // Set before `setLocalDescription`, which starts the gathering, so that no candidate is missed.
  connection.onicecandidate = ({ candidate }) => client.trickle(candidate?.toJSON() as never);
  const offer = await connection.createOffer();
  await connection.setLocalDescription(offer);
  const configure = { request: "configure", audio: true, video: true, videocodec: "vp9" };
  const { jsep } = await client.ask(configure, { type: "offer", sdp: offer.sdp ?? "" });
  if (!jsep) throw new Error("The gateway gave no answer");
  await connection.setRemoteDescription(jsep);
  let number = 0;
  // Counts up before it draws, so the first picture is number 1, not 0.
  const timer = setInterval(() => output.video.onFrame(frameAt(++number)), FRAME_MS);
  return () => {
    clearInterval(timer);
    connection.close();
    client.leave();
  };
}
