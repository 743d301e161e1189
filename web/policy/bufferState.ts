import { browserStorage } from "../platform/browserStorage";
import { onNextUser } from "../stores/formerUser";
import { atom, type Getter, sharedStore } from "../stores/sharedStore";
import { BUFFER_MODE_STORAGE_KEY } from "../stores/vocabulary";
import {
  DEFAULT_FILE_BUFFER_MODE,
  DEFAULT_SCREENSHARE_BUFFER_MODE,
  FileBufferMode,
  nextFileBufferMode,
  normalizeStoredFileBufferMode,
  type ScreenshareBufferMode,
} from "./bufferModes";
import type { SecurityChoice } from "./securityChoice";
import {
  drmActiveAtom,
  forensicActiveAtom,
  protectionSyncedAtom,
  resolvedSecurityChoiceAtom,
} from "./securityState";

/** The query that caches what the service has saved for the person. */
export const BUFFER_PREFERENCES_QUERY_KEY = ["user", "buffer-preferences"] as const;

/** What this browser last chose. */
export function readStoredFileBufferMode(): FileBufferMode | null {
  return normalizeStoredFileBufferMode(browserStorage.read(BUFFER_MODE_STORAGE_KEY));
}

/** From the link that opened the page, which is read before the page knows its user. A change of user leaves it. */
const linkFileBufferModeAtom = atom<FileBufferMode | null>(null);
const storedFileBufferModeAtom = atom(readStoredFileBufferMode());
/** This browser's choice. Only the page's link writes here, which stores nothing; a choice is `storeFileBufferMode`. */
export const localFileBufferModeAtom = atom(
  (get) => get(linkFileBufferModeAtom) ?? get(storedFileBufferModeAtom) ?? DEFAULT_FILE_BUFFER_MODE,
  (_get, set, mode: FileBufferMode) => set(linkFileBufferModeAtom, mode),
);

/** Where storage is refused, the choice lasts as long as the page. */
export function storeFileBufferMode(mode: FileBufferMode): void {
  sharedStore.set(storedFileBufferModeAtom, mode);
  sharedStore.set(linkFileBufferModeAtom, null);
  browserStorage.write(BUFFER_MODE_STORAGE_KEY, mode);
}

// The person's saved choices, then the workspace's defaults; null until they are known.
export const userFileBufferModeAtom = atom<FileBufferMode | null>(null);
export const userScreenshareBufferModeAtom = atom<ScreenshareBufferMode | null>(null);
export const workspaceFileBufferDefaultAtom = atom<FileBufferMode | null>(null);
export const workspaceScreenshareBufferDefaultAtom = atom<ScreenshareBufferMode | null>(null);

onNextUser(() => {
  sharedStore.set(userFileBufferModeAtom, null);
  sharedStore.set(userScreenshareBufferModeAtom, null);
  sharedStore.set(storedFileBufferModeAtom, null);
});

/** In an organisation's workspace a file choice lasts as long as the page and is not saved. */
export const orgBufferChoiceAtom = atom(false);
export const pageFileBufferModeAtom = atom<FileBufferMode | null>(null);

export const bufferEntitlementsAtom = atom<{ s3Dam: boolean; mediaPackage: boolean } | null>(null);
export const screenshareDrmCapableAtom = atom(false);
export const forensicScreenshareCapableAtom = atom(false);

/** True once the saved buffer modes of the user and the workspace are applied, or could not be loaded. */
export const areBufferModesKnownAtom = atom(false);

/** Whether it can be decided how a new source travels. Before that, every source would go out in real time. */
export const isDeliveryKnownAtom = atom((get) => get(areBufferModesKnownAtom) && get(protectionSyncedAtom));

/** Frozen while a presentation is live, so that a change applies from the next one. */
export const fileBufferModeOverrideAtom = atom<FileBufferMode | null>(null);
export const screenshareBufferModeOverrideAtom = atom<ScreenshareBufferMode | null>(null);

/** The forensic watermark needs real-time delivery, DRM a buffered one. */
export function forcedFileBufferMode(get: Getter, { drm, forensic }: SecurityChoice): FileBufferMode | null {
  if (forensic) return "manual";
  if (!drm) return null;
  const offered = get(bufferEntitlementsAtom);
  if (offered?.s3Dam) return "s3";
  return offered?.mediaPackage ? "mediapackage" : null;
}

export const forcedFileBufferModeAtom = atom((get) =>
  forcedFileBufferMode(get, get(resolvedSecurityChoiceAtom)),
);

export const forcedScreenshareBufferModeAtom = atom((get): ScreenshareBufferMode | null => {
  if (get(forensicActiveAtom)) return get(forensicScreenshareCapableAtom) ? "buffer" : "never";
  return get(drmActiveAtom) && get(screenshareDrmCapableAtom) ? "buffer" : null;
});

export const fileModeSourcesAtom = atom((get) => ({
  isOrgWorkspace: get(orgBufferChoiceAtom),
  page: get(pageFileBufferModeAtom),
  user: get(userFileBufferModeAtom),
  local: get(localFileBufferModeAtom),
  workspaceDefault: get(workspaceFileBufferDefaultAtom),
  forced: get(forcedFileBufferModeAtom),
}));

export const nextFileBufferModeAtom = atom((get) => nextFileBufferMode(get(fileModeSourcesAtom)));

export const fileBufferModeAtom = atom(
  (get) => get(fileBufferModeOverrideAtom) ?? get(nextFileBufferModeAtom),
);

/** Files are buffered into channels, and listed from there. */
export const isChannelModeAtom = atom((get) => get(fileBufferModeAtom) === FileBufferMode.MEDIAPACKAGE);

export const screenshareBufferModeAtom = atom(
  (get): ScreenshareBufferMode =>
    get(screenshareBufferModeOverrideAtom) ??
    get(forcedScreenshareBufferModeAtom) ??
    (get(orgBufferChoiceAtom) ? null : get(userScreenshareBufferModeAtom)) ??
    get(workspaceScreenshareBufferDefaultAtom) ??
    DEFAULT_SCREENSHARE_BUFFER_MODE,
);
