/** Codes of a failed or broken native publish. */
export type PublishFailureCode =
  | "janus_error"
  | "native_unavailable"
  | "config_error"
  | "join_timeout"
  | "offer_failed"
  | "ws_error"
  | "start_error"
  | "janus_hangup"
  | "ws_disconnected"
  | "reconnect_failed"
  | "server_unavailable";

export type PublishEndReason = "user_stop" | "start_failed" | "janus_hangup";

/** A gathering error as the engine reports it; every field may be missing. */
export interface PublishCandidateError {
  address?: string;
  port?: number;
  url?: string;
  errorCode?: number;
  errorText?: string;
}

/** One step of a native publish attempt; every step also carries `attemptId` and `at`. */
export type PublishTelemetryStep =
  | {
      type: "attempt";
      roomId: string;
      janusUrl: string;
      /** URLs only: TURN user names and credentials stay in the desktop process. */
      iceServers: { urls: string | string[] }[];
      candidateErrors: boolean;
    }
  | { type: "offer" }
  | { type: "candidate"; candidate: string; networkName?: string }
  | ({ type: "candidateError" } & PublishCandidateError)
  | { type: "state"; kind: "pc" | "ice" | "gathering"; state: string }
  | { type: "webrtcup" }
  | { type: "error"; code: PublishFailureCode; message?: string; janusCode?: number }
  | { type: "end"; reason: PublishEndReason };

export type PublishTelemetryEvent = PublishTelemetryStep & {
  attemptId: string;
  /** Milliseconds since the epoch. */
  at: number;
};

export interface NetworkRoute {
  target: "janus" | "turn";
  host: string;
  remoteAddress?: string;
  localAddress?: string;
  error?: string;
}

/** The computer's network paths at the start of one publish attempt, unreduced. */
export interface NetworkDiagnostics {
  interfaces: Record<string, { address: string; family: string | number; internal: boolean }[]>;
  routes: NetworkRoute[];
  collectMs: number;
}
