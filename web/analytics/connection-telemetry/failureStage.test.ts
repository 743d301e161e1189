/*
 * Goes through the stages of classifyFailureStage, with each row changing one or two fields of a
 * common starting state.
 */
import { expect, test } from "vitest";
import { classifyFailureStage, type FailureStageInput } from "./failureStage";

/**
 * An attempt that found candidates but reports no state yet; by itself it would count as an ICE
 * timeout.
 */
const attempt: FailureStageInput = { localCandidates: 3, mediaFlowing: false };
/**
 * ICE, DTLS and the peer connection have all succeeded, so a row that spoils one of them shows
 * which check reacts.
 */
const connected = { ...attempt, iceState: "connected", dtlsState: "connected", pcState: "connected" };
test.each<[FailureStageInput, string]>([
  [{ ...attempt, janusError: { code: 426 } }, "janus_error janus_426"],
  [{ ...attempt, signalingError: { code: "join_timeout" } }, "signaling join_timeout"],
  [{ ...connected, dtlsState: "connecting" }, "dtls dtls_timeout"],
  [{ ...connected, pcState: "failed" }, "dtls dtls_failed"],
  [{ ...connected, pcState: "connecting" }, "dtls pc_connecting"],
  [connected, "media no_media"],
  [{ ...connected, mediaFlowing: true }, "media media_stalled"],
  [{ ...attempt, localCandidates: 0, gatheringState: "gathering" }, "ice_gathering gathering_incomplete"],
  [{ ...attempt, localCandidates: 0, gatheringState: "complete" }, "ice_gathering no_candidates"],
  [{ ...attempt, iceState: "failed" }, "ice_checking ice_failed"],
  [{ ...attempt, iceState: "checking" }, "ice_checking ice_timeout"],
])("%o fails at %s", (input, expected) => {
  // Stage and reason are joined into one string, so that each row needs a single expected value
  // and the test title shows both.
  const { stage, reason } = classifyFailureStage(input);
  expect(`${stage} ${reason}`).toBe(expected);
});
