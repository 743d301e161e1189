import { HEARTBEAT_INTERVAL_MS, HeartbeatWorkerMessageType } from "./heartbeatMessages";

const { START, STOP, TICK } = HeartbeatWorkerMessageType;
const tick = () => self.postMessage({ type: TICK });

let timer: ReturnType<typeof setInterval> | undefined;

self.addEventListener("message", ({ data }: MessageEvent<{ type?: string; intervalMs?: unknown }>) => {
  if (data?.type !== START && data?.type !== STOP) return;
  clearInterval(timer);
  if (data.type === STOP) return;
  const { intervalMs } = data;
  tick();
  timer = setInterval(
    tick,
    typeof intervalMs === "number" && intervalMs > 0 ? intervalMs : HEARTBEAT_INTERVAL_MS,
  );
});
