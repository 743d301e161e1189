import { randomUUID } from "node:crypto";
import type { IceServer } from "../../../shared/desktopApi";
import type {
  NetworkDiagnostics,
  PublishCandidateError,
  PublishEndReason,
  PublishTelemetryEvent,
  PublishTelemetryStep,
} from "../../../shared/publishTelemetry";
import { createLogger, recentLogLinesSince, recentLogMark } from "../core/logging";
import type { NativeEngine } from "../native/nativeEngine";
import { collectNetworkDiagnostics } from "./networkDiagnostics";
import { readPublisherStats } from "./publisherStats";
import type { PublishFailure } from "./startFailure";

const log = createLogger("PublishTelemetry");

/** The page may still ask about an attempt after the next one has begun. */
const ATTEMPT_MARKS_MAX = 5;

interface PublishTelemetryDeps {
  loadEngine(): NativeEngine | null;
  /** Dropped when there is no page. */
  send(event: PublishTelemetryEvent): void;
}

function remember<Fact>(facts: Map<string, Fact>, attemptId: string, fact: Fact): void {
  facts.set(attemptId, fact);
  const [oldest] = facts.keys();
  if (oldest && facts.size > ATTEMPT_MARKS_MAX) facts.delete(oldest);
}

/** The URLs alone: user names and credentials stay in this process. */
function iceServerUrls(iceServers: IceServer[]): { urls: string | string[] }[] {
  return iceServers.map(({ urls }) => ({ urls }));
}

/** Logs every step of a publish and forwards it to the page, which reduces and reports them. */
export class PublishTelemetry {
  private currentAttempt: string | undefined;
  private readonly attemptLogMarks = new Map<string, number>();
  private readonly attemptNetwork = new Map<string, Promise<NetworkDiagnostics | null>>();

  constructor(private readonly deps: PublishTelemetryDeps) {}

  beginPublishAttempt(attempt: { roomId: string; janusUrl: string; iceServers: IceServer[] }): void {
    const { roomId, janusUrl, iceServers } = attempt;
    const id = randomUUID();
    this.currentAttempt = id;
    remember(this.attemptLogMarks, id, recentLogMark());
    remember(this.attemptNetwork, id, this.lookAtNetwork(id, janusUrl, iceServers));

    const server = URL.canParse(janusUrl) ? new URL(janusUrl).hostname : "unknown";
    log.info(`Publish attempt ${id}: room=${roomId} server=${server} iceServers=${iceServers.length}`);
    this.send({
      type: "attempt",
      roomId,
      janusUrl,
      iceServers: iceServerUrls(iceServers),
      candidateErrors: this.reportsCandidateErrors(),
    });
  }

  publishOfferSent(): void {
    log.info("Publish offer sent to Janus");
    this.send({ type: "offer" });
  }

  publishLocalCandidate(candidate: string, networkName?: string): void {
    this.send({ type: "candidate", candidate, ...(networkName && { networkName }) });
  }

  publishCandidateError(error: PublishCandidateError): void {
    const server = error.url?.split("?")[0] || "unknown";
    log.info(`Publisher ICE candidate error: ${server} code=${error.errorCode} ${error.errorText ?? ""}`);
    const { address, port, url, errorCode, errorText } = error;
    this.send({ type: "candidateError", address, port, url, errorCode, errorText });
  }

  publishStateChange(kind: "pc" | "ice" | "gathering", state: string): void {
    log.info(`Publisher ${kind} state: ${state}`);
    this.send({ type: "state", kind, state });
  }

  publishWebrtcUp(): void {
    log.info("Publisher webrtcup (Janus receiving media)");
    this.send({ type: "webrtcup" });
  }

  publishFailed({ code, message, janusCode }: PublishFailure): void {
    const refusal = janusCode === undefined ? "" : ` janus=${janusCode}`;
    log.info(`Publish failed: code=${code}${refusal} ${message ?? ""}`);
    this.send({ type: "error", code, message, ...(janusCode !== undefined && { janusCode }) });
  }

  endPublishAttempt(reason: PublishEndReason): void {
    if (!this.currentAttempt) return;
    log.info(`Publish attempt ${this.currentAttempt} ended (${reason})`);
    this.send({ type: "end", reason });
    this.currentAttempt = undefined;
  }

  getPublishStats(): Promise<Record<string, unknown>[] | null> {
    return readPublisherStats(this.deps.loadEngine());
  }

  /** Everything this process logged since the attempt began. */
  getPublishLogTail(attemptId: string): string[] {
    const mark = this.attemptLogMarks.get(attemptId);
    return mark === undefined ? [] : recentLogLinesSince(mark);
  }

  async getPublishNetwork(attemptId: string): Promise<NetworkDiagnostics | null> {
    return (await this.attemptNetwork.get(attemptId)) ?? null;
  }

  private send(step: PublishTelemetryStep): void {
    if (this.currentAttempt) this.deps.send({ ...step, attemptId: this.currentAttempt, at: Date.now() });
  }

  private reportsCandidateErrors(): boolean {
    try {
      return Boolean(this.deps.loadEngine()?.setOnIceCandidateError);
    } catch {
      return false;
    }
  }

  /** Starts after this turn of the event loop: the publish doesn't wait for it. */
  private async lookAtNetwork(
    id: string,
    janusUrl: string,
    iceServers: IceServer[],
  ): Promise<NetworkDiagnostics | null> {
    await new Promise((resolve) => setImmediate(resolve));
    try {
      const network = await collectNetworkDiagnostics({ janusUrl, iceServers });
      const routes = network.routes.map(
        ({ target, host, localAddress, error }) => `${target}=${host || "?"}→${localAddress ?? error ?? "?"}`,
      );
      log.info(`Publish attempt ${id} network (${network.collectMs} ms): ${routes.join(" ")}`);
      return network;
    } catch {
      return null;
    }
  }
}
