export interface Fault {
  /** The path without the query; a "*" at the end stands for any rest. */
  path: string;
  method?: string;
  /** How many requests it meets; 1 when not given. */
  times?: number;
  /** Waits this long before anything else happens. */
  delayMs?: number;
  /** Refuses with this status; without it the request is only delayed or cut. */
  status?: number;
  code?: string;
  message?: string;
  /** More fields of the error body. */
  extra?: Record<string, unknown>;
  /** Responds with a firewall's HTML page instead of a JSON error. */
  firewall?: boolean;
  /** Breaks the connection without a response. */
  cut?: boolean;
}

/** Trouble ordered in advance for requests still to come. */
export class Faults {
  private readonly waiting: { fault: Fault; left: number }[] = [];

  add(fault: Fault) {
    this.waiting.push({ fault, left: fault.times ?? 1 });
  }

  clear() {
    this.waiting.length = 0;
  }

  take(method: string, path: string): Fault | undefined {
    const index = this.waiting.findIndex(
      ({ fault }) =>
        (!fault.method || fault.method.toUpperCase() === method.toUpperCase()) &&
        (fault.path.endsWith("*") ? path.startsWith(fault.path.slice(0, -1)) : path === fault.path),
    );
    const entry = this.waiting[index];
    if (!entry) return undefined;
    entry.left -= 1;
    if (entry.left <= 0) this.waiting.splice(index, 1);
    return entry.fault;
  }
}
