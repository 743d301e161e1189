export const HeartbeatWorkerMessageType = { START: "START", STOP: "STOP", TICK: "TICK" } as const;

/** Of the presenter's heartbeat, the event channel's liveness check, and the gateway's keep-alive. */
export const HEARTBEAT_INTERVAL_MS = 10_000;
