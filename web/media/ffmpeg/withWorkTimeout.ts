const TICKS = 12;

/**
 * Rejects after about `limitMs` of work. It counts ticks: some systems' timers go on while a computer sleeps, and
 * FFmpeg doesn't.
 */
export async function withWorkTimeout<Result>(
  work: Promise<Result>,
  limitMs: number,
  makeError: () => Error,
): Promise<Result> {
  let timer: ReturnType<typeof setInterval> | undefined;
  const limit = new Promise<never>((_, reject) => {
    let ticks = 0;
    timer = setInterval(() => {
      ticks += 1;
      if (ticks === TICKS) reject(makeError());
    }, limitMs / TICKS);
  });
  try {
    return await Promise.race([work, limit]);
  } finally {
    clearInterval(timer);
  }
}
