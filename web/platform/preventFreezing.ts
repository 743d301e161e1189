/**
 * Chrome's Energy Saver freezes pages that are hidden, silent and busy, but none that holds a lock. Returns the
 * release function. Hold it no longer than a presentation or an upload lasts: a frozen page saves the battery.
 */
export function preventFreezing(): () => void {
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  // Pages with the same name would wait for each other. Where storage is refused, so are locks.
  navigator.locks?.request(`busy:${crypto.randomUUID()}`, () => released).catch(() => {});
  return release;
}
