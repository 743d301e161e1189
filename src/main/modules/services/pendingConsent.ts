import { readFileSync, rmSync, writeFileSync } from "node:fs";

const LONGEST_CONSENT_MS = 60 * 60_000;

/**
 * The storage services whose consent pages are open in the browser; several can be, since a panel opens its page by
 * itself. Anybody can make a link that ends a consent, with a storage account of their own; it counts once, and only
 * for a consent that was asked for here. Kept in a file, since the link may start the application anew.
 */
export class PendingConsent {
  constructor(private readonly file: string) {}

  begin(damType: string, now = Date.now()): void {
    this.write({ ...this.read(), [damType.toLowerCase()]: now + LONGEST_CONSENT_MS });
  }

  /** Whether the consent was pending; it no longer is. */
  take(damType: string, now = Date.now()): boolean {
    const { [damType.toLowerCase()]: until, ...others } = this.read();
    if (until === undefined) return false;
    this.write(others);
    return until > now;
  }

  /** By service, until when its consent counts. */
  private read(): Record<string, number> {
    try {
      return JSON.parse(readFileSync(this.file, "utf8"));
    } catch {
      return {};
    }
  }

  private write(pending: Record<string, number>): void {
    if (Object.keys(pending).length > 0) writeFileSync(this.file, JSON.stringify(pending));
    else rmSync(this.file, { force: true });
  }
}
