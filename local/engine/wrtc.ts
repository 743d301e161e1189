import * as names from "@roamhq/wrtc";

// Node finds only a few of the names of this CommonJS module; its default export has them all.
const wrtc = (names as unknown as { default: typeof names }).default;

export const { MediaStream, RTCPeerConnection, RTCRtpSender } = wrtc;
export const { RTCAudioSink, RTCAudioSource, RTCVideoSink, RTCVideoSource } = wrtc.nonstandard;
export type PeerConnection = InstanceType<typeof RTCPeerConnection>;
export type AudioSource = InstanceType<typeof RTCAudioSource>;

/** A connection that sends one video and one audio track of one stream. */
export function openPeerConnection(iceServers: RTCIceServer[]) {
  const connection = new RTCPeerConnection({ iceServers });
  // Video marked as screen content is sent at five frames a second.
  const output = { video: new RTCVideoSource({ isScreencast: false }), audio: new RTCAudioSource() };
  const tracks = [output.video.createTrack(), output.audio.createTrack()] as const;
  const stream = new MediaStream([...tracks]);
  const videoSender = connection.addTrack(tracks[0], stream);
  connection.addTrack(tracks[1], stream);
  return { connection, output, videoSender };
}
