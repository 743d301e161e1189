import { MixpanelEvent } from "./events";
import { isMediaEvent } from "./mediaEventGuard";

export const EVENT_CAP_PER_MINUTE = 60;
const EVENT_CAP_WINDOW_MS = 60_000;

/** Keeps a runaway caller from flooding analytics with one event; each burst of dropped events is reported once. */
export class EventCap {
  private readonly eventWindow = new Map<MixpanelEvent, number[]>();
  private readonly throttledCounts = new Map<MixpanelEvent, number>();

  constructor(private readonly reportBurst: (name: MixpanelEvent, dropped: number) => void) {}

  accepts(name: MixpanelEvent): boolean {
    if (isMediaEvent(name) || name === MixpanelEvent.TelemetryThrottled) return true;
    const now = Date.now();
    const recent = (this.eventWindow.get(name) ?? []).filter((at) => now - at < EVENT_CAP_WINDOW_MS);
    this.eventWindow.set(name, recent);
    const oldest = recent[0];
    if (oldest === undefined || recent.length < EVENT_CAP_PER_MINUTE) {
      recent.push(now);
      return true;
    }
    const dropped = this.throttledCounts.get(name) ?? 0;
    this.throttledCounts.set(name, dropped + 1);
    if (dropped === 0) {
      console.warn(`[Mixpanel] ${name} exceeded ${EVENT_CAP_PER_MINUTE}/min — dropping`);
      setTimeout(() => this.endBurst(name), Math.max(0, oldest + EVENT_CAP_WINDOW_MS - now));
    }
    return false;
  }

  private endBurst(name: MixpanelEvent): void {
    const dropped = this.throttledCounts.get(name) ?? 0;
    this.throttledCounts.delete(name);
    if (dropped > 0) this.reportBurst(name, dropped);
  }
}
