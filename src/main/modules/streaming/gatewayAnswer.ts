import { createLogger } from "../core/logging";
import type { GatewayCandidate } from "../janus/janusMessages";
import type { NativeEngine } from "../native/nativeEngine";
import type { PublisherIceFilter } from "./publisherIceFilter";

const log = createLogger("StreamingBridge");

/** The gateway's answer to one offer and its candidates, on their way to the engine. */
export class GatewayAnswer {
  /** Came before the answer, without which the engine refuses them; undefined once it has that. */
  private earlyCandidates: GatewayCandidate[] | undefined = [];

  constructor(
    private readonly native: NativeEngine,
    private readonly iceFilter: PublisherIceFilter,
  ) {}

  async apply(sdp: string): Promise<void> {
    await this.native.setRemoteAnswer?.(this.iceFilter.answerSdp(sdp));
    const early = this.earlyCandidates ?? [];
    this.earlyCandidates = undefined;
    for (const candidate of early) void this.addCandidate(candidate);
  }

  async addCandidate(given: GatewayCandidate): Promise<void> {
    if (this.earlyCandidates) {
      this.earlyCandidates.push(given);
      return;
    }
    const { candidate, sdpMid, sdpMLineIndex } = given;
    if (candidate && !this.iceFilter.keeps(candidate)) return;
    try {
      await this.native.addIceCandidate?.(candidate, sdpMid, sdpMLineIndex);
    } catch (error) {
      log.debug("Failed to add ICE candidate:", error);
    }
  }
}
