/** 20 bits of milliseconds repeat after 17 minutes. */
export const CLOCK_BITS = 20;
const CLOCK_HEIGHT = 0.45;
const BEEP_SECONDS = 0.1;
const MAX_SECONDS = 1200;
const PITCH_HZ = 1000;

/** Draws the time as black and white blocks, and something below them that moves like a scrolled page. */
export function drawClock(context: CanvasRenderingContext2D): void {
  const { width, height } = context.canvas;
  const now = Date.now();
  context.fillStyle = "#446688";
  context.fillRect(0, 0, width, height);
  context.fillStyle = "#ffffff";
  context.font = "20px sans-serif";
  const line = "The quick brown fox jumps over the lazy dog ".repeat(5);
  for (let y = height * 0.52, row = 0; y < height; y += 24, row++) {
    context.fillText(line, -((now / 10 + row * 37) % 400), y);
  }
  for (let bit = 0; bit < CLOCK_BITS; bit++) {
    context.fillStyle = Math.floor(now / 2 ** bit) % 2 ? "#ffffff" : "#000000";
    context.fillRect((bit * width) / CLOCK_BITS, 0, width / CLOCK_BITS + 1, height * CLOCK_HEIGHT);
  }
}

/**
 * Plays a beep at each full second. All are scheduled in advance on the audio clock: the page may lie in the
 * background, where its timers are slowed.
 */
export async function playBeeps(output: AudioNode): Promise<void> {
  const context = output.context as AudioContext;
  const gain = new GainNode(context, { gain: 0 });
  const tone = new OscillatorNode(context, { frequency: PITCH_HZ });
  tone.connect(gain).connect(output);
  tone.start();
  await context.resume();
  const nextSecond = context.currentTime + (1000 - (Date.now() % 1000)) / 1000;
  for (let second = 0; second < MAX_SECONDS; second++) {
    gain.gain.setValueAtTime(0.5, nextSecond + second);
    gain.gain.setValueAtTime(0, nextSecond + second + BEEP_SECONDS);
  }
}
