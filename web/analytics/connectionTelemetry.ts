import { hostOfUrl } from "./connection-telemetry/addresses";
import {
  type CandidatePairRecord,
  listCandidatePairs,
  type PairChecks,
  type SelectedPairRecord,
  selectedCandidatePair,
  summarizePairChecks,
} from "./connection-telemetry/candidatePairs";
import {
  type CandidateCounts,
  type CandidateDetail,
  type CandidateSummary,
  countCandidates,
  dedupeCandidateDetails,
  describeStatsCandidate,
  type InterfaceLookup,
  inheritInterfaces,
  parseCandidateDetail,
  parseCandidateSummary,
  summarizeStatsCandidate,
} from "./connection-telemetry/candidates";
import { type AttemptError, classifyFailureStage } from "./connection-telemetry/failureStage";
import {
  addIceCandidateError,
  type IceCandidateError,
  type IceErrorRecord,
} from "./connection-telemetry/iceErrors";
import {
  type IceServer,
  type IceServerSummary,
  summarizeIceServers,
} from "./connection-telemetry/iceServers";
import { boundedLogTail, telemetryMessage } from "./connection-telemetry/logText";
import {
  interfaceLookup,
  type ReducedNetwork,
  reduceNetworkDiagnostics,
} from "./connection-telemetry/networkDiagnostics";
import { sendWebrtcTelemetryReport } from "./connection-telemetry/reports";
import { MixpanelEvent } from "./events";
import { orNothing } from "./orNothing";
import type { EventProperties } from "./scrubEventProperties";
import { mixpanelService } from "./service";
import { counter, mediaKindOf, type StatsSource, statsEntries } from "./statsReport";

export const MEDIA_TIMEOUT_MS = 15_000;
const MEDIA_WATCHDOG_INTERVAL_MS = 2_000;
const NETWORK_DIAGNOSTICS_TIMEOUT_MS = 3_000;
/** Below this, what flows may be probing and padding rather than a video. */
const MEDIA_CONFIRM_MIN_BYTES = 10_000;

export type FailureContext = { appVersion?: string | null; os?: string; logLines?: readonly string[] };

export type WebrtcAttemptOptions = {
  role: "publisher" | "subscriber";
  attemptId?: string;
  roomId: string | number;
  serverUrl: string;
  iceServers?: readonly IceServer[] | null;
  /** False when the source cannot report candidate errors, so that their absence is not read as "none". */
  reportsCandidateErrors?: boolean;
  networkDiagnostics?: () => Promise<unknown>;
  getStats: () => Promise<StatsSource>;
  failureContext?: () => Promise<FailureContext | undefined>;
  mediaTimeoutMs?: number;
};

export type AttemptStateKind = "gathering" | "ice" | "pc" | "dtls";
export type AttemptFailure = { janusError?: AttemptError; signalingError?: AttemptError; message?: string };

type AttemptFacts = {
  role: WebrtcAttemptOptions["role"];
  attemptId: string;
  roomId: string | number;
  serverHost?: string;
  /** Since the offer, if there was one. */
  elapsedMs: number;
};

/** What is reported of a failed attempt. What is unknown is left out. */
export type WebrtcFailureEvent = AttemptFacts & {
  stage: string;
  reason: string;
  message?: string;
  candidates: CandidateCounts;
  iceServers: IceServerSummary;
  pairChecks: PairChecks;
  localCandidates: CandidateDetail[];
  pairs: CandidatePairRecord[];
  pair: SelectedPairRecord | null;
  iceCandidateErrors?: IceErrorRecord[];
  states: Partial<Record<AttemptStateKind, string>>;
  timings: { gatheringMs?: number; iceConnectedMs?: number; failedAtMs: number };
  appVersion?: string;
  os?: string;
  network?: ReducedNetwork;
  logTail?: string;
};

function textOrNothing(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined;
}

/** Watches one connection attempt from its offer on; it ends in one connected event or one failure report. */
export class WebrtcAttemptTelemetry {
  readonly attemptId: string;
  private readonly startedAt = Date.now();
  private offerAt: number | undefined;
  private gatheringStartedAt: number | undefined;
  private gatheringMs: number | undefined;
  private iceConnectedAt: number | undefined;
  private readonly candidates: CandidateSummary[] = [];
  private readonly candidateDetails: CandidateDetail[] = [];
  private readonly nativeInterfaces = new Map<string, string>();
  private readonly iceErrors: IceErrorRecord[] = [];
  private readonly states: Partial<Record<AttemptStateKind, string>> = {};
  private lastBytes: number | undefined;
  private mediaConfirmed = false;
  private finished = false;
  private watchdog: ReturnType<typeof setInterval> | undefined;

  constructor(private readonly options: WebrtcAttemptOptions) {
    this.attemptId = options.attemptId ?? crypto.randomUUID();
  }

  markOffer(): void {
    if (this.finished || this.offerAt !== undefined) return;
    this.offerAt = Date.now();
    if (!this.mediaConfirmed) {
      this.watchdog = setInterval(() => void this.checkMedia(), MEDIA_WATCHDOG_INTERVAL_MS);
    }
  }

  onLocalCandidate(
    candidate: string | { candidate?: string; relayProtocol?: string | null } | null | undefined,
    { interface: interfaceName }: { interface?: string } = {},
  ): void {
    const line = typeof candidate === "string" ? candidate : candidate?.candidate;
    const summary = line && parseCandidateSummary(line);
    if (!line || !summary) return;
    const relayProtocol = typeof candidate === "string" ? undefined : candidate?.relayProtocol;
    this.candidates.push(relayProtocol ? { ...summary, relayProtocol } : summary);
    const detail = parseCandidateDetail(line, relayProtocol, interfaceName);
    if (!detail) return;
    this.candidateDetails.push(detail);
    if (detail.interface && detail.address && detail.port !== undefined) {
      this.nativeInterfaces.set(`${detail.address}:${detail.port}`, detail.interface);
    }
  }

  onCandidateError(error: IceCandidateError): void {
    if (!this.finished) addIceCandidateError(this.iceErrors, error);
  }

  onState(kind: AttemptStateKind, state: string): void {
    const previousState = this.states[kind];
    if (previousState === state) return;
    this.states[kind] = state;
    this.track(MixpanelEvent.WebRTCConnectionState, { kind, state, ...(previousState && { previousState }) });
    if (kind === "gathering" && state === "gathering") this.gatheringStartedAt ??= Date.now();
    if (kind === "gathering" && state === "complete") this.reportGathering();
    if (kind === "ice" && (state === "connected" || state === "completed"))
      this.iceConnectedAt ??= Date.now();
    if ((kind === "ice" || kind === "pc") && state === "failed") void this.fail();
  }

  /** The gateway said that media flows, or the watchdog saw it. */
  async onMediaConfirmed(): Promise<void> {
    if (this.finished || this.mediaConfirmed) return;
    this.mediaConfirmed = true;
    clearInterval(this.watchdog);
    const [report, network] = await Promise.all([orNothing(this.options.getStats), this.readNetwork()]);
    const lookup = interfaceLookup(network?.interfaces, this.nativeInterfaces);
    this.track(MixpanelEvent.WebRTCConnected, {
      pair: selectedCandidatePair(report, lookup),
      ...(network && { network }),
    });
  }

  async fail(info: AttemptFailure = {}): Promise<void> {
    if (this.finished || this.mediaConfirmed) return;
    // Set before anything is awaited: whatever else fails meanwhile belongs to the same failure.
    this.finished = true;
    clearInterval(this.watchdog);
    const [report, context, network] = await Promise.all([
      orNothing(this.options.getStats),
      orNothing(this.options.failureContext),
      this.readNetwork(),
    ]);
    const kind = this.options.role === "publisher" ? "publish_failed" : "subscribe_failed";
    sendWebrtcTelemetryReport(kind, this.failureEvent(info, report, context, network));
  }

  /** The attempt ended without failing; there is nothing to report. */
  dispose(): void {
    this.finished = true;
    clearInterval(this.watchdog);
  }

  private base(): AttemptFacts {
    const { role, roomId, serverUrl } = this.options;
    const serverHost = hostOfUrl(serverUrl);
    return {
      role,
      attemptId: this.attemptId,
      roomId,
      ...(serverHost && { serverHost }),
      elapsedMs: Date.now() - (this.offerAt ?? this.startedAt),
    };
  }

  private track(name: MixpanelEvent, props: EventProperties): void {
    mixpanelService.track(name, { ...this.base(), ...props });
  }

  private reportGathering(): void {
    if (this.gatheringMs !== undefined) return;
    this.gatheringMs = Date.now() - (this.gatheringStartedAt ?? this.offerAt ?? this.startedAt);
    this.track(MixpanelEvent.WebRTCIceGatheringComplete, {
      candidates: countCandidates(this.candidates),
      iceServers: summarizeIceServers(this.options.iceServers),
      gatheringMs: this.gatheringMs,
    });
  }

  private async checkMedia(): Promise<void> {
    const bytes = this.videoBytes(await orNothing(this.options.getStats));
    if (this.finished || this.mediaConfirmed || this.offerAt === undefined) return;
    if (this.isFlowing(bytes)) return this.onMediaConfirmed();
    this.lastBytes = bytes;
    if (Date.now() - this.offerAt >= (this.options.mediaTimeoutMs ?? MEDIA_TIMEOUT_MS)) await this.fail();
  }

  /** Compares two readings: a byte count alone may be from before the media stopped. */
  private isFlowing(bytes: number): boolean {
    return bytes >= MEDIA_CONFIRM_MIN_BYTES && this.lastBytes !== undefined && bytes > this.lastBytes;
  }

  private videoBytes(report: StatsSource): number {
    const [type, field] =
      this.options.role === "publisher" ? ["outbound-rtp", "bytesSent"] : ["inbound-rtp", "bytesReceived"];
    return statsEntries(report)
      .filter((entry) => entry.type === type && mediaKindOf(entry) === "video")
      .reduce((sum, entry) => sum + counter(entry[field as string]), 0);
  }

  private async readNetwork(): Promise<ReducedNetwork | undefined> {
    const { networkDiagnostics } = this.options;
    if (!networkDiagnostics) return undefined;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const tooLate = new Promise<undefined>((resolve) => {
      timer = setTimeout(() => resolve(undefined), NETWORK_DIAGNOSTICS_TIMEOUT_MS);
    });
    const raw = await Promise.race([orNothing(networkDiagnostics), tooLate]);
    clearTimeout(timer);
    return reduceNetworkDiagnostics(raw);
  }

  /** The statistics know network types and VPNs, but a connection that closed may have lost its candidates. */
  private describeCandidates(report: StatsSource, lookup: InterfaceLookup) {
    const entries = statsEntries(report).filter(({ type }) => type === "local-candidate");
    if (entries.length >= this.candidates.length) {
      return {
        summaries: entries.map(summarizeStatsCandidate),
        details: entries.map((entry) => describeStatsCandidate(entry, lookup)),
      };
    }
    const details = this.candidateDetails.map((detail) => {
      const name = detail.interface ?? lookup(detail);
      return name ? { ...detail, interface: name } : detail;
    });
    return { summaries: this.candidates, details };
  }

  private failureEvent(
    info: AttemptFailure,
    report: StatsSource,
    context: FailureContext | undefined,
    network: ReducedNetwork | undefined,
  ): WebrtcFailureEvent {
    const base = this.base();
    const lookup = interfaceLookup(network?.interfaces, this.nativeInterfaces);
    const { summaries, details } = this.describeCandidates(report, lookup);
    const transport = statsEntries(report).find(({ type }) => type === "transport");
    const iceState = this.states.ice ?? textOrNothing(transport?.iceState);
    const dtlsState = textOrNothing(transport?.dtlsState) ?? this.states.dtls;
    const { janusError, signalingError } = info;
    const { stage, reason } = classifyFailureStage({
      janusError,
      signalingError,
      gatheringState: this.states.gathering,
      iceState,
      pcState: this.states.pc,
      dtlsState,
      localCandidates: summaries.length,
      mediaFlowing: this.isFlowing(this.videoBytes(report)),
    });
    const logLines = context?.logLines ?? [];
    const event: WebrtcFailureEvent = {
      ...base,
      stage,
      reason,
      message: telemetryMessage(janusError?.message ?? signalingError?.message ?? info.message),
      candidates: countCandidates(summaries),
      iceServers: summarizeIceServers(this.options.iceServers),
      pairChecks: summarizePairChecks(report),
      localCandidates: dedupeCandidateDetails(inheritInterfaces(details)),
      pairs: listCandidatePairs(report, lookup),
      pair: selectedCandidatePair(report, lookup),
      iceCandidateErrors:
        this.options.reportsCandidateErrors === false
          ? undefined
          : this.iceErrors.map((record) => ({ ...record })),
      states: { ice: iceState, pc: this.states.pc, dtls: dtlsState, gathering: this.states.gathering },
      timings: {
        gatheringMs: this.gatheringMs,
        iceConnectedMs:
          this.iceConnectedAt === undefined
            ? undefined
            : this.iceConnectedAt - (this.offerAt ?? this.startedAt),
        failedAtMs: base.elapsedMs,
      },
      appVersion: context?.appVersion ?? undefined,
      os: context?.os,
      network,
      logTail: logLines.length > 0 ? boundedLogTail(logLines) : undefined,
    };
    const known = Object.entries(event).filter(([, value]) => value !== undefined);
    return Object.fromEntries(known) as WebrtcFailureEvent;
  }
}
