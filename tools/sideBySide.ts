export interface Job {
  /** How many cores it keeps busy on average. */
  cores: number;
  run(): Promise<unknown>;
}

/** Runs all jobs, always the first one that the free cores suffice for. One that needs more than there are runs alone. */
export async function runSideBySide(jobs: Job[], cores: number): Promise<void> {
  const waiting = [...jobs];
  const running = new Set<Promise<void>>();
  let freeCores = cores;
  while (waiting.length > 0) {
    const fitting = waiting.findIndex((job) => job.cores <= freeCores);
    if (fitting === -1 && running.size > 0) {
      await Promise.race(running);
      continue;
    }
    const [job] = waiting.splice(Math.max(0, fitting), 1) as [Job];
    freeCores -= job.cores;
    const done = job.run().then(() => {
      freeCores += job.cores;
      running.delete(done);
    });
    running.add(done);
  }
  await Promise.all(running);
}
