import workerPath from "hls.js/dist/hls.worker.js?url";

const UNUSED_MS = 30_000;

let isOffered = false;

/**
 * Starts the worker in which hls.js demuxes, and hands it over when hls.js asks for one. That is only once its first
 * segment has loaded, and the first frame would then wait for the worker to load too.
 */
export function startDemuxer(): void {
  if (isOffered || !("Worker" in window)) return;
  const url = new URL(workerPath, window.location.href).href;
  const { Worker } = window;
  const worker = new Worker(url);
  const offer = new Proxy(Worker, {
    construct(target, args) {
      if (args[0] !== url) return Reflect.construct(target, args);
      endOffer();
      return worker;
    },
  });
  const endOffer = () => {
    clearTimeout(timer);
    worker.onerror = null;
    isOffered = false;
    if (window.Worker === offer) window.Worker = Worker;
  };
  const timer = setTimeout(() => {
    endOffer();
    worker.terminate();
  }, UNUSED_MS);
  // hls.js recovers from a worker that fails to load, but only if it hears of the failure.
  worker.onerror = endOffer;
  isOffered = true;
  window.Worker = offer;
}
