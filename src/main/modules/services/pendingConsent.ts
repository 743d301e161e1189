import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";

const LONGEST_CONSENT_MS = 60 * 60_000;

/**
 * The storage service whose consent page was opened last. Anybody can make a link that ends a consent, with a
 * storage account of their own; it counts once, and only for a consent that was asked for here. Kept in a file,
 * since the link may start the application anew.
 */
export class PendingConsent {
  constructor(private readonly file: string) {}

  begin(damType: string, now = Date.now()): void {
    writeFileSync(
      this.file,
      JSON.stringify({ damType: damType.toLowerCase(), until: now + LONGEST_CONSENT_MS }),
    );
  }

  /** Whether the consent was pending; it no longer is. */
  take(damType: string, now = Date.now()): boolean {
    if (!existsSync(this.file)) return false;
    try {
      const pending = JSON.parse(readFileSync(this.file, "utf8"));
      if (pending.damType !== damType.toLowerCase()) return false;
      rmSync(this.file);
      return pending.until > now;
    } catch {
      return false;
    }
  }
}
