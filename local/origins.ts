const LOOPBACK_HOST = /^(([a-z0-9-]+\.)*localhost|127(\.\d{1,3}){3}|\[::1\])(:\d+)?$/i;

/**
 * Whether a Host header names this machine. Listening on loopback is not enough: a foreign site can point
 * its own name at 127.0.0.1 (DNS rebinding), and its pages are then same-origin with the server.
 */
export function isLoopbackHost(host: string | undefined): boolean {
  return LOOPBACK_HOST.test(host ?? "");
}

/** The origins that `local/` serves. Every server with an origin of its own registers it here. */
export class LocalOrigins {
  private readonly origins = new Map<string, { isApplication: boolean }>();

  /** `isApplication`: the origin serves the application's own page. */
  add(url: string, { isApplication = false } = {}): void {
    this.origins.set(new URL(url).origin, { isApplication });
  }

  isApplication(origin: string | undefined): boolean {
    return this.origins.get(origin ?? "")?.isApplication ?? false;
  }

  /** Accepts a request to a loopback name that comes from no page, or from a page that `local/` serves. */
  allows({ host, origin }: { host?: string; origin?: string }): boolean {
    if (!isLoopbackHost(host)) return false;
    return origin === undefined || isSameOrigin({ host, origin }) || this.origins.has(origin);
  }
}

export function isSameOrigin({ host, origin }: { host?: string; origin?: string }): boolean {
  return origin === `http://${host}` || origin === `https://${host}`;
}
