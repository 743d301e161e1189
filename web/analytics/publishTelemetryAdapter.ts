/*
 * Feeds publish events from the desktop process into the telemetry object of the attempt they
 * belong to. An "attempt" event creates that object, the events after it are passed to its
 * methods, and "end" disposes of it. One attempt is held at a time, and events with another
 * attempt's id are dropped.
 */
import type { DesktopApi } from "../../src/shared/desktopApi";
import type { PublishTelemetryEvent } from "../../src/shared/publishTelemetry";
import { getOperatingSystem } from "../platform/platform";
import { WebrtcAttemptTelemetry } from "./connectionTelemetry";
import { orNothing } from "./orNothing";

/**
 * Names just the calls used below, so a caller can pass an object without the rest of the desktop
 * API.
 */
type TelemetryBridge = Pick<DesktopApi, "getVersionInfo"> & {
  streaming: Pick<DesktopApi["streaming"], "getPublishNetwork" | "getPublishStats" | "getPublishLogTail">;
};
type AttemptEvent = Extract<PublishTelemetryEvent, { type: "attempt" }>;

/** The attempt's peer connection lives in the desktop process, so its state arrives as events. */
export function createPublishTelemetryAdapter(
  bridge: TelemetryBridge,
): (event: PublishTelemetryEvent) => void {
  let current: WebrtcAttemptTelemetry | undefined;

  function begin({ attemptId, roomId, janusUrl, iceServers, candidateErrors }: AttemptEvent) {
    return new WebrtcAttemptTelemetry({
      role: "publisher",
      attemptId,
      roomId,
      serverUrl: janusUrl,
      iceServers,
      reportsCandidateErrors: candidateErrors === true,
      // Bound to this attempt's id, so a late question is not answered for the next attempt.
      networkDiagnostics: () => bridge.streaming.getPublishNetwork(attemptId),
      getStats: () => bridge.streaming.getPublishStats(),
      failureContext: async () => {
        // The two reads run side by side, and one that fails leaves its own value undefined
        // without holding up the failure report.
        const [version, logLines] = await Promise.all([
          orNothing(() => bridge.getVersionInfo()),
          orNothing(() => bridge.streaming.getPublishLogTail(attemptId)),
        ]);
        return { appVersion: version?.current, os: getOperatingSystem(), logLines };
      },
    });
  }

  return (event) => {
    if (event.type === "attempt") {
      // A new attempt can begin before the old one has ended, so the old one is disposed of first.
      current?.dispose();
      current = begin(event);
      return;
    }
    // Events can arrive late, after their attempt was replaced or ended.
    if (!current || event.attemptId !== current.attemptId) return;
    switch (event.type) {
      case "offer":
        current.markOffer();
        break;
      case "candidate":
        current.onLocalCandidate(event.candidate, { interface: event.networkName });
        break;
      case "candidateError":
        current.onCandidateError(event);
        break;
      case "state":
        current.onState(event.kind, event.state);
        break;
      case "webrtcup":
        void current.onMediaConfirmed();
        break;
      case "error": {
        // Compared with undefined, so a Janus code of 0 still counts as a Janus error. The attempt
        // stays current after an error until its "end" arrives.
        const { code, janusCode, message } = event;
        void current.fail(
          janusCode === undefined
            ? { signalingError: { code, message } }
            : { janusError: { code: janusCode, message: message ?? "" } },
        );
        break;
      }
      case "end":
        current.dispose();
        current = undefined;
        break;
    }
  };
}
