const STANDARD_SENT_FPS = [24, 25, 30, 50, 60];

/** Measured frame rates jitter; a new one is announced only when it has really changed. */
export function stabiliseSentFps(current: number | undefined, measured: number): number | undefined {
  if (!Number.isFinite(measured) || measured <= 0) return current;
  const distanceTo = (fps: number) => Math.abs(fps - measured);
  const nearest = STANDARD_SENT_FPS.reduce((best, fps) => (distanceTo(fps) < distanceTo(best) ? fps : best));
  const distance = distanceTo(nearest);
  const candidate = distance <= 1.5 ? nearest : Math.round(measured);
  if (distance <= 0.3 || current === undefined) return candidate;
  return Math.abs(candidate - current) <= Math.max(3, 0.15 * current) ? current : candidate;
}
