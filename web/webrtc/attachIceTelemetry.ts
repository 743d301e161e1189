import { type WebrtcAttemptOptions, WebrtcAttemptTelemetry } from "../analytics/connectionTelemetry";
import { appVersion } from "../platform/buildInfo";
import { getOperatingSystem } from "../platform/platform";

type AttemptOptions = Omit<WebrtcAttemptOptions, "getStats" | "failureContext">;

/** One object watches one attempt; its owner marks the offer, confirms the media and disposes of it. */
export function attachIceTelemetry(
  peerConnection: RTCPeerConnection,
  options: AttemptOptions,
): WebrtcAttemptTelemetry {
  const telemetry = new WebrtcAttemptTelemetry({
    ...options,
    getStats: () => peerConnection.getStats(),
    failureContext: async () => ({ appVersion, os: getOperatingSystem() }),
  });
  peerConnection.addEventListener("icecandidate", ({ candidate }) => telemetry.onLocalCandidate(candidate));
  peerConnection.addEventListener("icecandidateerror", ({ url, errorCode, errorText, address, port }) =>
    telemetry.onCandidateError({ url, errorCode, errorText, address, port }),
  );
  peerConnection.addEventListener("icegatheringstatechange", () =>
    telemetry.onState("gathering", peerConnection.iceGatheringState),
  );
  peerConnection.addEventListener("iceconnectionstatechange", () =>
    telemetry.onState("ice", peerConnection.iceConnectionState),
  );
  peerConnection.addEventListener("connectionstatechange", () =>
    telemetry.onState("pc", peerConnection.connectionState),
  );
  return telemetry;
}
