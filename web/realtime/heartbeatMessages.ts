export const HeartbeatWorkerMessageType = { START: "START", STOP: "STOP", TICK: "TICK" } as const;

export const HEARTBEAT_INTERVAL_MS = 10_000;
