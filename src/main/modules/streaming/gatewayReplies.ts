import { createLogger } from "../core/logging";
import type { GatewayCandidate } from "../janus/janusMessages";
import type { NativeEngine } from "../native/nativeEngine";
import type { PublisherIceFilter } from "./publisherIceFilter";

const log = createLogger("StreamingBridge");

/** Settled by what the gateway sends. A start that has ended doesn't wait for it any more. */
class Reply {
  readonly promise: Promise<void>;
  resolve = () => {};
  reject = (_error: Error) => {};

  constructor() {
    this.promise = new Promise((resolve, reject) => {
      this.resolve = resolve;
      this.reject = reject;
    });
    this.promise.catch(() => {});
  }
}

/** What the gateway sends to one start, apart from its acknowledgements. Its answer and candidates go to the engine. */
export class GatewayReplies {
  /** The publisher is in its room. */
  readonly joined = new Reply();
  /** The engine has the gateway's answer. */
  readonly answered = new Reply();
  /** Came before the answer, without which the engine refuses them; undefined once it has that. */
  private earlyCandidates: GatewayCandidate[] | undefined = [];

  constructor(
    private readonly native: NativeEngine,
    private readonly iceFilter: PublisherIceFilter,
  ) {}

  /** For an error that names no request. */
  fail(error: Error): void {
    this.joined.reject(error);
    this.answered.reject(error);
  }

  async applyAnswer(sdp: string): Promise<void> {
    await this.native.setRemoteAnswer?.(this.iceFilter.answerSdp(sdp));
    const early = this.earlyCandidates ?? [];
    this.earlyCandidates = undefined;
    for (const candidate of early) void this.addCandidate(candidate);
    this.answered.resolve();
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
