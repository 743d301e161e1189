/*
 * Joins the candidate-pair entries of a stats report to their local and remote candidates by id,
 * then reduces them to check counts, a bounded list, or the one pair in use. The counts and the
 * list both start from pairsOf. The two selection functions index the entries themselves, because
 * they also need the transport entries that name the pair. Nothing is kept between calls: each
 * call reads its report afresh and returns new objects.
 */
import { compactProps } from "../compactProps";
import { type StatsEntry, type StatsSource, statsEntries } from "../statsReport";
import {
  type CandidateEndpoint,
  type CandidateType,
  candidateTypeOf,
  describeStatsEndpoint,
  type InterfaceLookup,
  type NetworkType,
  summarizeStatsCandidate,
} from "./candidates";

/**
 * Default length of the list; callers of listCandidatePairs can pass another.
 */
const MAX_CANDIDATE_PAIRS = 12;
/** The furthest first: the list is cut from its end. */
const STATE_ORDER = ["succeeded", "in-progress", "failed", "waiting", "frozen"];

/**
 * The five state counts can add up to less than `total`, because a pair in any other state is
 * counted in `total` alone.
 */
export type PairChecks = {
  total: number;
  succeeded: number;
  failed: number;
  inProgress: number;
  waiting: number;
  frozen: number;
  lastFailed?: { localType: CandidateType; remoteType: CandidateType; protocol: string };
  relay?: { pairs: number; succeeded: number; requestsSent: number; responsesReceived: number };
};

export type CandidatePairRecord = {
  state: string;
  local: CandidateEndpoint;
  remote: CandidateEndpoint;
  requestsSent: number;
  responsesReceived: number;
  nominated?: true;
  rttMs?: number;
};

export type SelectedPairRecord = {
  localType: CandidateType;
  remoteType: CandidateType;
  protocol: string;
  relayed: boolean;
  relayProtocol?: string;
  networkType?: NetworkType;
  rttMs?: number;
  local?: CandidateEndpoint;
  remote?: CandidateEndpoint;
};

/**
 * An end is undefined when the report holds no entry with the id that the pair names, so readers
 * must allow for a missing candidate.
 */
type Pair = { pair: StatsEntry; local?: StatsEntry; remote?: StatsEntry };

/**
 * If two entries share an id, the later one replaces the earlier.
 */
function indexById(entries: readonly StatsEntry[]): Map<unknown, StatsEntry> {
  return new Map(entries.map((entry) => [entry.id, entry]));
}

function withEnds(pair: StatsEntry, byId: ReadonlyMap<unknown, StatsEntry>): Pair {
  return { pair, local: byId.get(pair.localCandidateId), remote: byId.get(pair.remoteCandidateId) };
}

function pairsOf(report: StatsSource): Pair[] {
  const entries = statsEntries(report);
  const byId = indexById(entries);
  return entries.filter(({ type }) => type === "candidate-pair").map((pair) => withEnds(pair, byId));
}

/**
 * Missing, negative and non-finite values count as 0, so a sum over pairs can't turn into NaN. A
 * fraction is rounded down: 2.7 gives 2.
 */
function countOf(value: unknown): number {
  return typeof value === "number" && Number.isFinite(value) && value > 0 ? Math.floor(value) : 0;
}

/**
 * Converts seconds to whole milliseconds. Undefined means that nothing usable was measured, which
 * keeps it apart from a real 0.
 */
function roundTripMs(pair: StatsEntry): number | undefined {
  const seconds = pair.currentRoundTripTime;
  return typeof seconds === "number" && Number.isFinite(seconds) && seconds >= 0
    ? Math.round(seconds * 1000)
    : undefined;
}

export function summarizePairChecks(report: StatsSource): PairChecks {
  const checks: PairChecks = { total: 0, succeeded: 0, failed: 0, inProgress: 0, waiting: 0, frozen: 0 };
  const relay = { pairs: 0, succeeded: 0, requestsSent: 0, responsesReceived: 0 };
  // Below every timestamp, so the first failed pair is taken even if it has no timestamp and is
  // treated as 0.
  let lastFailedAt = Number.NEGATIVE_INFINITY;
  for (const { pair, local, remote } of pairsOf(report)) {
    const { state } = pair;
    const localType = candidateTypeOf(local?.candidateType);
    const remoteType = candidateTypeOf(remote?.candidateType);
    checks.total += 1;
    // This state is spelled differently from its field, so it needs its own branch; the other four
    // names serve directly as keys.
    if (state === "in-progress") checks.inProgress += 1;
    else if (state === "succeeded" || state === "failed" || state === "waiting" || state === "frozen") {
      checks[state] += 1;
    }
    const at = typeof pair.timestamp === "number" ? pair.timestamp : 0;
    // With equal timestamps the pair later in the report wins. After failures at 5, 3 and 5, the
    // third is the one reported.
    if (state === "failed" && at >= lastFailedAt) {
      lastFailedAt = at;
      const protocol = typeof local?.protocol === "string" ? local.protocol.toLowerCase() : "unknown";
      checks.lastFailed = { localType, remoteType, protocol };
    }
    // A pair with a relay at both ends is still counted once.
    if (localType === "relay" || remoteType === "relay") {
      relay.pairs += 1;
      if (state === "succeeded") relay.succeeded += 1;
      relay.requestsSent += countOf(pair.requestsSent);
      relay.responsesReceived += countOf(pair.responsesReceived);
    }
  }
  // Set whenever there was a pair, even if no relay took part: zeros then mean that relays went
  // unused, while a missing field means that there were no pairs.
  if (checks.total > 0) checks.relay = relay;
  return checks;
}

/**
 * A state outside STATE_ORDER ranks 5, after "frozen" at 4, and so is the first to be cut.
 */
function stateRank({ state }: CandidatePairRecord): number {
  const rank = STATE_ORDER.indexOf(state);
  return rank < 0 ? STATE_ORDER.length : rank;
}

/**
 * Sorts before cutting, so a long report loses its least advanced pairs. Within one state the
 * pairs with more requests come first. The sort works on the array that `map` created and leaves
 * the report's order alone.
 */
export function listCandidatePairs(
  report: StatsSource,
  lookup: InterfaceLookup,
  max = MAX_CANDIDATE_PAIRS,
): CandidatePairRecord[] {
  return pairsOf(report)
    .map(({ pair, local, remote }): CandidatePairRecord => {
      // The state is passed on as text, so it is lower-cased and must consist of 1 to 32 letters
      // or hyphens; otherwise the record says "unknown".
      const state = String(pair.state ?? "").toLowerCase();
      const rttMs = roundTripMs(pair);
      return {
        state: /^[a-z-]{1,32}$/.test(state) ? state : "unknown",
        local: describeStatsEndpoint(local, lookup),
        remote: describeStatsEndpoint(remote),
        requestsSent: countOf(pair.requestsSent),
        responsesReceived: countOf(pair.responsesReceived),
        ...(pair.nominated === true && { nominated: true }),
        ...(rttMs !== undefined && { rttMs }),
      };
    })
    .sort((a, b) => stateRank(a) - stateRank(b) || b.requestsSent - a.requestsSent)
    .slice(0, max);
}

/**
 * Used when no transport entry leads to a pair. Either flag is enough, but the pair must also have
 * succeeded.
 */
function isChosen(entry: StatsEntry): boolean {
  return (
    entry.type === "candidate-pair" &&
    entry.state === "succeeded" &&
    Boolean(entry.nominated || entry.selected)
  );
}

/**
 * Returns null if neither a transport entry nor a flag on a pair points to one. A pair whose
 * candidates are missing is still returned, with unknown types.
 */
export function selectedCandidatePair(
  report: StatsSource,
  lookup?: InterfaceLookup,
): SelectedPairRecord | null {
  const entries = statsEntries(report);
  const byId = indexById(entries);
  // A transport whose id matches no entry is passed over, so a later transport can still supply
  // the pair.
  const named = entries
    .filter(({ type }) => type === "transport")
    .map(({ selectedCandidatePairId: id }) => (id ? byId.get(id) : undefined))
    .find((pair) => pair !== undefined);
  const pair = named ?? entries.find(isChosen);
  if (!pair) return null;
  // A missing local candidate gets the same fields as a summarized one, so the code below needs no
  // second case.
  const { local, remote } = withEnds(pair, byId);
  const { relayProtocol, networkType, ...summary } = local
    ? summarizeStatsCandidate(local)
    : { type: "unknown" as const, protocol: "unknown", relayProtocol: undefined, networkType: undefined };
  const remoteType = candidateTypeOf(remote?.candidateType);
  const rttMs = roundTripMs(pair);
  // One relay end is enough to make the pair relayed. The top-level protocol is the reported name
  // in lower case, whereas the one inside `local` is limited to udp, tcp or unknown.
  return {
    localType: summary.type,
    remoteType,
    protocol: summary.protocol,
    relayed: summary.type === "relay" || remoteType === "relay",
    ...(relayProtocol && { relayProtocol }),
    ...(networkType && { networkType }),
    ...(rttMs !== undefined && { rttMs }),
    local: describeStatsEndpoint(local, lookup),
    remote: describeStatsEndpoint(remote),
  };
}

/**
 * Flat variant of the selection for analytics properties, without addresses. Types are only
 * lower-cased here, not mapped: "stun" stays "stun", where selectedCandidatePair would give
 * "srflx".
 */
export function selectedPairAnalyticsProps(report: StatsSource): {
  iceLocalCandidateType?: string;
  iceRemoteCandidateType?: string;
  iceRelayProtocol?: string;
  iceTransportProtocol?: string;
} {
  const entries = statsEntries(report);
  const byId = indexById(entries);
  // The last transport with an id decides here, while selectedCandidatePair takes the first whose
  // id can be found.
  const transport = entries.findLast((entry) => entry.type === "transport" && entry.selectedCandidatePairId);
  // If that id is not in the report, the search goes on with the flags of the pairs.
  const pair = (transport && byId.get(transport.selectedCandidatePairId)) ?? entries.find(isChosen);
  if (!pair) return {};
  const { local, remote } = withEnds(pair, byId);
  const lowerCase = (value: unknown) => (typeof value === "string" ? value.toLowerCase() : undefined);
  const localType = lowerCase(local?.candidateType);
  // The relay protocol describes the way to the relay, so it is given only if the local candidate
  // is one.
  return compactProps({
    iceLocalCandidateType: localType,
    iceRemoteCandidateType: lowerCase(remote?.candidateType),
    iceRelayProtocol: localType === "relay" ? local?.relayProtocol : undefined,
    iceTransportProtocol: local?.protocol,
  });
}
