export type GatherWaitResult = { end: "complete" | "relay-settled" | "no-relay" | "cap"; waitMs: number };

/**
 * Waits until the offer holds the candidates that matter. Gathering itself may take until every unreachable
 * server has timed out; a relay candidate, or none a second after the start, is enough to go on.
 */
export function waitForIceGathering(
  connection: RTCPeerConnection,
  {
    timeoutMs,
    settleMs = 300,
    noRelayMs = 1_000,
  }: { timeoutMs: number; settleMs?: number; noRelayMs?: number },
): Promise<GatherWaitResult> {
  if (connection.iceGatheringState === "complete") return Promise.resolve({ end: "complete", waitMs: 0 });

  return new Promise((resolve) => {
    const startedAt = Date.now();
    const listening = new AbortController();
    const sdp = connection.localDescription?.sdp ?? "";
    let sawRelay = sdp.includes(" typ relay ");
    let sawReflexive = sdp.includes(" typ srflx ");
    let noRelayDue = false;
    let settling: ReturnType<typeof setTimeout> | undefined;

    const finish = (end: GatherWaitResult["end"]) => {
      clearTimeout(cap);
      clearTimeout(noRelay);
      clearTimeout(settling);
      listening.abort();
      resolve({ end, waitMs: Date.now() - startedAt });
    };
    const settle = () => {
      clearTimeout(settling);
      settling = setTimeout(() => finish("relay-settled"), settleMs);
    };
    const endWithoutRelay = () => {
      if (noRelayDue && !sawRelay && sawReflexive) finish("no-relay");
    };

    const cap = setTimeout(() => finish("cap"), timeoutMs);
    const noRelay = setTimeout(() => {
      noRelayDue = true;
      endWithoutRelay();
    }, noRelayMs);

    connection.addEventListener(
      "icegatheringstatechange",
      () => {
        if (connection.iceGatheringState === "complete") finish("complete");
      },
      { signal: listening.signal },
    );
    connection.addEventListener(
      "icecandidate",
      ({ candidate }) => {
        if (!candidate) return finish("complete");
        const type = candidate.type ?? / typ (\S+)/.exec(candidate.candidate)?.[1];
        if (type === "relay") {
          sawRelay = true;
          settle();
        } else if (type === "srflx") {
          sawReflexive = true;
          endWithoutRelay();
        }
      },
      { signal: listening.signal },
    );
    if (sawRelay) settle();
  });
}
