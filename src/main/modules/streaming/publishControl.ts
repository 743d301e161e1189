import type { NativeCallResult } from "../../../shared/desktopApi";
import { JOIN_TIMEOUT_TEXT } from "../../../shared/streamingStatus";
import { errorText } from "../core/errorText";
import { createLogger } from "../core/logging";
import type { NativeEngine } from "../native/nativeEngine";
import { type PublishDeps, PublishSession } from "./publishSession";
import { startFailure } from "./startFailure";
import { readStartPayload } from "./startPayload";

const log = createLogger("JanusHandlers");

/** Starts and stops publishing. The latest start wins, and waits until the one before is gone. */
export class PublishControl {
  private session: PublishSession | undefined;
  private nativeCallbacksRegistered = false;

  constructor(private readonly deps: PublishDeps) {}

  async handleStartJanusPublishing(payload: unknown): Promise<NativeCallResult> {
    const former = this.session;
    const session = new PublishSession({ ...this.deps, loadEngine: () => this.loadEngine() });
    this.session = session;
    try {
      await session.start(readStartPayload(payload), former?.disposeJanusResources("before-start"));
      return { success: true };
    } catch (error) {
      // Stopped, or replaced by a newer start: not reported as a failure.
      if (session.isEnding) return { success: false, error: JOIN_TIMEOUT_TEXT };
      log.error("V2 Start Janus publishing error:", error);
      const failure = startFailure(error);
      this.deps.telemetry.publishFailed(failure);
      this.deps.telemetry.endPublishAttempt("start_failed");
      await this.dispose(session, "start-error");
      return { success: false, error: failure.message };
    }
  }

  async handleStopJanusPublishing(): Promise<NativeCallResult> {
    this.deps.telemetry.endPublishAttempt("user_stop");
    try {
      if (this.session) await this.dispose(this.session, "manual-stop");
      return { success: true };
    } catch (error) {
      log.error("V2 Stop Janus publishing error:", error);
      return { success: false, error: errorText(error) };
    }
  }

  /** Gives every viewer a keyframe after the source changed under the same encoder. Never rejects. */
  async forcePublisherKeyframe(): Promise<boolean> {
    try {
      return (await this.session?.requestKeyframe()) ?? false;
    } catch (error) {
      log.warn("Failed to request keyframe:", errorText(error));
      return false;
    }
  }

  private async dispose(session: PublishSession, reason: string): Promise<void> {
    await session.disposeJanusResources(reason);
    if (this.session === session) this.session = undefined;
  }

  private loadEngine(): NativeEngine | null {
    const engine = this.deps.loadEngine();
    if (engine) this.setupNativeCallbacks(engine);
    return engine;
  }

  /** Once per process; they always report to the current session. */
  private setupNativeCallbacks(engine: NativeEngine): void {
    if (this.nativeCallbacksRegistered) return;
    this.nativeCallbacksRegistered = true;
    const { telemetry } = this.deps;
    engine.setOnIceCandidate?.(({ candidate, sdpMid, sdpMLineIndex, networkName }) => {
      telemetry.publishLocalCandidate(candidate, networkName);
      this.session?.trickle({ candidate, sdpMid, sdpMLineIndex });
    });
    engine.setOnIceGatheringComplete?.(() => this.session?.trickle(undefined));
    engine.setOnConnectionStateChange?.((state) => telemetry.publishStateChange("pc", state));
    engine.setOnIceConnectionStateChange?.((state) => telemetry.publishStateChange("ice", state));
    engine.setOnIceGatheringStateChange?.((state) => telemetry.publishStateChange("gathering", state));
    engine.setOnIceCandidateError?.((error) => telemetry.publishCandidateError(error ?? {}));
  }
}
