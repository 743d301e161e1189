/** Sends the next tick once it is due and the page has done the last one. */
const TICKS_SCRIPT = `
let isDue = false, isDone = true;
const send = () => {
  if (!isDue || !isDone) return;
  isDue = isDone = false;
  postMessage(null);
};
onmessage = ({ data: intervalMs }) => {
  if (intervalMs) setInterval(() => { isDue = true; send(); }, intervalMs);
  else { isDone = true; send(); }
};`;

/**
 * Calls `tick` at the interval from `start` on, also where the page's own timers are slowed. On a slow machine
 * ticks would pile up, and the page would get to nothing else. So there is only one at a time, and it queues
 * behind whatever has come in during the last.
 */
export function createTicks(tick: () => void, intervalMs: number): { start(): void; end(): void } {
  let worker: Worker | undefined;
  let timer: ReturnType<typeof setInterval> | undefined;
  let isRunning = false;
  const start = () => {
    isRunning = true;
    if (worker) worker.postMessage(intervalMs);
    else timer = setInterval(tick, intervalMs);
  };
  const doWithoutWorker = () => {
    console.warn("[WhipScreenshare] frame pump worker unavailable, using a page timer");
    worker = undefined;
    if (isRunning) start();
  };
  try {
    const url = URL.createObjectURL(new Blob([TICKS_SCRIPT], { type: "text/javascript" }));
    const ticker = new Worker(url);
    URL.revokeObjectURL(url);
    ticker.onmessage = () => {
      tick();
      ticker.postMessage(null);
    };
    // Where the site's policy refuses such a worker, some browsers throw and others report it here.
    ticker.onerror = doWithoutWorker;
    worker = ticker;
  } catch {
    doWithoutWorker();
  }
  return {
    start,
    end() {
      isRunning = false;
      worker?.terminate();
      clearInterval(timer);
    },
  };
}
