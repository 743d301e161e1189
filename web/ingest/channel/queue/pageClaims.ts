import { browserStorage } from "../../../platform/browserStorage";

const CLAIMS_KEY = "mediapackage-claims";
const ABANDONED_KEY = "mediapackage-abandoned";
/** More than all users of one browser can have left unfinished. */
const MAX_KEPT = 50;

const lockNameOf = (channelId: string) => `mediapackage-channel:${channelId}`;
const read = (key: string): string[] => browserStorage.read(key)?.split(",") ?? [];
const note = (key: string, channelId: string) =>
  browserStorage.write(key, [channelId, ...read(key)].slice(0, MAX_KEPT).join(","));

/** Notes that this page fills the channel. The lock is never given back: the browser frees it once the page ends. */
export function noteClaim(channelId: string): void {
  void navigator.locks?.request(lockNameOf(channelId), () => {
    note(CLAIMS_KEY, channelId);
    return new Promise(() => {});
  });
}

/** Notes that the page releases the channel as it goes, and can't see whether that succeeds. */
export const noteAbandoned = (channelId: string) => note(ABANDONED_KEY, channelId);

export const wasAbandoned = (channelId: string) => read(ABANDONED_KEY).includes(channelId);

/** Returns the channels of this browser whose page has ended, by a crash for example. */
export async function findOrphanedClaims(): Promise<ReadonlySet<string>> {
  const claims = read(CLAIMS_KEY);
  if (claims.length === 0 || !navigator.locks) return new Set();
  const { held = [] } = await navigator.locks.query();
  const lockNames = new Set(held.map(({ name }) => name));
  return new Set(claims.filter((channelId) => !lockNames.has(lockNameOf(channelId))));
}
