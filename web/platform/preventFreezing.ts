/**
 * Chrome's Energy Saver freezes pages that are hidden, silent and busy, but none that holds a lock. Returns the
 * release function. Hold it no longer than a presentation or an upload lasts: a frozen page saves the battery.
 */
export function preventFreezing(task = "busy"): () => void {
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  // Pages with the same name would wait for each other. Where storage is refused, so are locks.
  navigator.locks?.request(`${task}:${crypto.randomUUID()}`, () => released).catch(() => {});
  return release;
}

/** What follows the task's name in the locks of the pages of this browser that are at it. A crashed or reloaded one has none. */
export async function runningTasks(task: string): Promise<string[]> {
  const { held = [] } = (await navigator.locks?.query().catch(() => undefined)) ?? {};
  const prefix = `${task}:`;
  return held.flatMap(({ name }) => (name?.startsWith(prefix) ? [name.slice(prefix.length)] : []));
}
