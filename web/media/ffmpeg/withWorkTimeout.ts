const TICKS = 12;

/**
 * Rejects after about `limitMs` of work. Some systems' clocks go on while a computer sleeps, and FFmpeg doesn't; so each tick
 * counts the time since the last one, but no more than two ticks' worth. A hidden page has fewer ticks.
 */
export async function withWorkTimeout<Result>(
  work: Promise<Result>,
  limitMs: number,
  makeError: () => Error,
): Promise<Result> {
  let timer: ReturnType<typeof setInterval> | undefined;
  const limit = new Promise<never>((_, reject) => {
    const tickMs = limitMs / TICKS;
    let lastTickMs = performance.now();
    let workedTicks = 0;
    timer = setInterval(() => {
      const nowMs = performance.now();
      workedTicks += Math.min(2, Math.max(1, (nowMs - lastTickMs) / tickMs));
      lastTickMs = nowMs;
      if (workedTicks >= TICKS) reject(makeError());
    }, tickMs);
  });
  try {
    return await Promise.race([work, limit]);
  } finally {
    clearInterval(timer);
  }
}
