/** The features' per-user state, in the order in which sign-out clears it. */
const ORDER = [
  "presentation",
  "pluginState",
  "participants",
  "awaitingParticipants",
  "meetingRoomStreams",
  "permissions",
  "uploadQueue",
  "channels",
  "localFiles",
  "damSessions",
] as const;
export type SignOutCleaner = (typeof ORDER)[number];

const cleaners = new Map<SignOutCleaner, () => void>();

/** Called where the store is declared: a feature that never loaded has nothing to empty. */
export function provideSignOutCleaner(name: SignOutCleaner, clean: () => void): void {
  cleaners.set(name, clean);
}

export function runSignOutCleaners(): void {
  for (const name of ORDER) cleaners.get(name)?.();
}
