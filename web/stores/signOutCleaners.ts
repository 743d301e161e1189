/** The features' per-user state, in the order in which sign-out clears it. */
const ORDER = [
  "presentation",
  "pluginState",
  "participants",
  "awaitingParticipants",
  "permissions",
  // Sends the removals that "storedFiles" forgets.
  "uploadQueue",
  "storedFiles",
  "meetingRoomStreams",
  "channels",
  "localFiles",
  "protectionChoices",
  "damSessions",
  "damNavigations",
  "queries",
  // Choices are kept by workspace.
  "workspaceNames",
] as const;
export type SignOutCleaner = (typeof ORDER)[number];

const cleaners = new Map<SignOutCleaner, () => void>();

/** Called where the store is declared: a feature that never loaded has nothing to empty. */
export function provideSignOutCleaner(name: SignOutCleaner, clean: () => void): void {
  cleaners.set(name, clean);
}

let endPresentation = async (): Promise<string | null> => null;

/** Called where the page's seat is held. Resolves with the room whose seat the request has freed. */
export function providePresentationEnd(end: typeof endPresentation): void {
  endPresentation = end;
}

/** Before the credentials are forgotten: the service frees a seat only for its presenter. */
export const endPresentationForSignOut = (): Promise<string | null> => endPresentation();

export function runSignOutCleaners(): void {
  for (const name of ORDER) cleaners.get(name)?.();
}
