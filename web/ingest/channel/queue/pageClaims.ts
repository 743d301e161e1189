import { browserStorage } from "../../../platform/browserStorage";

const STORAGE_KEY = "mediapackage-claims";
/** More than all users of one browser can have left unfinished. */
const MAX_KEPT = 50;

const lockNameOf = (channelId: string) => `mediapackage-channel:${channelId}`;
const read = (): string[] => browserStorage.read(STORAGE_KEY)?.split(",") ?? [];
const write = (channelIds: string[]) =>
  browserStorage.write(STORAGE_KEY, channelIds.slice(0, MAX_KEPT).join(",") || null);

/** Notes that this page fills the channel. The lock is never given back: the browser frees it once the page ends. */
export function noteClaim(channelId: string): void {
  void navigator.locks?.request(lockNameOf(channelId), () => {
    write([channelId, ...read()]);
    return new Promise(() => {});
  });
}

/** For a channel that the page releases as it goes. */
export const forgetClaim = (channelId: string) => write(read().filter((one) => one !== channelId));

/** Returns the channels of this browser whose page has ended, by a crash for example. */
export async function findOrphanedClaims(): Promise<ReadonlySet<string>> {
  const claims = read();
  if (claims.length === 0 || !navigator.locks) return new Set();
  const { held = [] } = await navigator.locks.query();
  const lockNames = new Set(held.map(({ name }) => name));
  return new Set(claims.filter((channelId) => !lockNames.has(lockNameOf(channelId))));
}
