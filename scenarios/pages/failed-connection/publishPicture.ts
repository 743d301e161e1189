import { WebrtcAttemptTelemetry } from "../../../web/analytics/connectionTelemetry";
import { connectGateway } from "./gatewayPublisher";

export type PublishOptions = {
  serverUrl: string;
  room: number;
  token: string;
  /** No candidate gets through, in neither direction. */
  withoutMedia: boolean;
  /** What a page's log may hold. */
  logLines: string[];
};

function movingPicture(): MediaStream {
  const canvas = document.createElement("canvas");
  const context = canvas.getContext("2d");
  setInterval(() => context?.fillRect(Math.random() * 300, Math.random() * 150, 20, 20), 40);
  return canvas.captureStream(25);
}

function withoutCandidates({ type, sdp }: RTCSessionDescriptionInit): RTCSessionDescriptionInit {
  return { type, sdp: sdp?.replace(/^a=candidate:.*\r\n/gm, "") };
}

export async function publishPicture(options: PublishOptions): Promise<void> {
  const { serverUrl, room, token, withoutMedia, logLines } = options;
  const iceServers = [{ urls: "turn:relay.invalid:3478", username: token, credential: token }];
  const connection = new RTCPeerConnection({ iceServers });
  const telemetry = new WebrtcAttemptTelemetry({
    role: "publisher",
    roomId: room,
    serverUrl,
    iceServers,
    getStats: () => connection.getStats(),
    failureContext: async () => ({ appVersion: "1.0.0", os: "Linux", logLines }),
  });
  connection.onicegatheringstatechange = () => telemetry.onState("gathering", connection.iceGatheringState);
  connection.oniceconnectionstatechange = () => telemetry.onState("ice", connection.iceConnectionState);
  connection.onconnectionstatechange = () => telemetry.onState("pc", connection.connectionState);
  connection.onicecandidateerror = (error) => telemetry.onCandidateError(error);

  try {
    const gateway = await connectGateway(serverUrl, token, () => void telemetry.onMediaConfirmed());
    connection.onicecandidate = ({ candidate }) => {
      telemetry.onLocalCandidate(candidate);
      if (!withoutMedia) gateway.trickle(candidate);
    };
    for (const track of movingPicture().getTracks()) connection.addTrack(track);
    const offer = await connection.createOffer();
    telemetry.markOffer();
    await connection.setLocalDescription(offer);
    const answer = await gateway.publish(offer, room);
    await connection.setRemoteDescription(withoutMedia ? withoutCandidates(answer) : answer);
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error);
    await telemetry.fail({ signalingError: { code: "signaling_error", message } });
  }
}
