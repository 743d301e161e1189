/**
 * Maps the final states of a connection attempt to the stage where it stopped and a short reason.
 * The checks run in a fixed order and the first match returns: gateway error, signaling error,
 * then the stages after ICE connected, then gathering, then ICE checking. The order matters
 * because later checks assume that the earlier ones failed to match.
 */
export type AttemptError = { code?: string | number; message?: string };

export type FailureStageInput = {
  /** The gateway refused. */
  janusError?: AttemptError;
  /** A step before the media connection failed. */
  signalingError?: AttemptError;
  gatheringState?: string;
  iceState?: string;
  pcState?: string;
  dtlsState?: string;
  localCandidates: number;
  mediaFlowing: boolean;
};

export type FailureStage = {
  stage: "janus_error" | "signaling" | "dtls" | "media" | "ice_gathering" | "ice_checking";
  reason: string;
};

/** Says how far an attempt got, and what stopped it there. */
export function classifyFailureStage(input: FailureStageInput): FailureStage {
  const { janusError, signalingError, gatheringState, iceState, pcState, dtlsState } = input;
  if (janusError) {
    // A code is appended, so 426 gives "janus_426". The loose comparison covers null and
    // undefined, while a code of 0 is kept.
    const reason = janusError.code == null ? "janus_error" : `janus_${janusError.code}`;
    return { stage: "janus_error", reason };
  }
  if (signalingError) return { stage: "signaling", reason: String(signalingError.code) };
  // With ICE connected the fault lies further on, so neither the candidate count nor the gathering
  // state is looked at.
  if (iceState === "connected" || iceState === "completed") {
    // Tested before the timeout below, because a failed peer connection can come with a DTLS state
    // that is still "connecting".
    if (dtlsState === "failed" || pcState === "failed") return { stage: "dtls", reason: "dtls_failed" };
    if (dtlsState !== "connected") return { stage: "dtls", reason: "dtls_timeout" };
    if (pcState !== "connected") return { stage: "dtls", reason: `pc_${pcState ?? "unknown"}` };
    return { stage: "media", reason: input.mediaFlowing ? "media_stalled" : "no_media" };
  }
  // Without a local candidate there was nothing to check, so this takes precedence over the ICE
  // state, even "failed".
  if (input.localCandidates === 0) {
    const reason = gatheringState === "complete" ? "no_candidates" : "gathering_incomplete";
    return { stage: "ice_gathering", reason };
  }
  if (iceState === "failed") return { stage: "ice_checking", reason: "ice_failed" };
  if (iceState === "disconnected") return { stage: "ice_checking", reason: "ice_disconnected" };
  // Every remaining state, including "checking", "new" and a missing one, counts as a timeout.
  return { stage: "ice_checking", reason: "ice_timeout" };
}
