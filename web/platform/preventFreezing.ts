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

/** Whether a page of this browser is at this task. One that has crashed, or was reloaded, is not. */
export async function isTaskRunning(task: string): Promise<boolean> {
  const { held = [] } = (await navigator.locks?.query().catch(() => undefined)) ?? {};
  return held.some(({ name }) => name?.startsWith(`${task}:`));
}
