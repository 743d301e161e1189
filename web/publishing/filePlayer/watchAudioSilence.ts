const CHECK_INTERVAL_MS = 250;
const SILENT_FOR_MS = 2_500;
const FFT_SIZE = 2048;
const HAVE_FUTURE_DATA = 3;

interface SilenceWatch {
  media: HTMLMediaElement;
  context: AudioContext;
  source: AudioNode;
  onSilent(): void;
  thresholdMs?: number;
  intervalMs?: number;
}

/** Reports once when a playing element gives digital silence; any sound ends the watch. Returns the stop function. */
export function watchAudioSilence({
  media,
  context,
  source,
  onSilent,
  thresholdMs = SILENT_FOR_MS,
  intervalMs = CHECK_INTERVAL_MS,
}: SilenceWatch): () => void {
  const analyser = context.createAnalyser();
  analyser.fftSize = FFT_SIZE;
  source.connect(analyser);
  const samples = new Float32Array(FFT_SIZE);
  let previous = { mediaTime: Infinity, atMs: 0 };
  let silentMs = 0;
  let isStopped = false;

  function stop(): void {
    if (isStopped) return;
    isStopped = true;
    clearInterval(timer);
    source.disconnect(analyser);
  }

  const timer = setInterval(() => {
    const isRunning = !media.paused && !media.ended && !media.seeking && context.state === "running";
    const isPlaying =
      isRunning && media.readyState >= HAVE_FUTURE_DATA && media.currentTime > previous.mediaTime;
    // A timer that was held up says nothing of the time in between.
    const elapsedMs = Math.min(performance.now() - previous.atMs, 2 * intervalMs);
    previous = { mediaTime: media.currentTime, atMs: performance.now() };
    silentMs = isPlaying ? silentMs + elapsedMs : 0;
    if (!isPlaying) return;
    analyser.getFloatTimeDomainData(samples);
    if (samples.some((sample) => sample !== 0)) return stop();
    if (silentMs < thresholdMs) return;
    stop();
    onSilent();
  }, intervalMs);
  return stop;
}
