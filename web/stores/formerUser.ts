import { browserStorage, tabStorage } from "../platform/browserStorage";
import { userAtom } from "./identityState";
import { atom, followAtom, sharedStore } from "./sharedStore";
import { runSignOutCleaners } from "./signOutCleaners";
import {
  BUFFER_MODE_STORAGE_KEY,
  DAM_NAV_STATE_PREFIX,
  LEFT_FILM_KEY,
  NOTES_SAVED_KEY,
  NOTES_TO_TOOL_KEY,
  ORGANIZATION_IDS_KEY,
  SHARE_AUDIO_KEY,
  UPLOADED_VERSIONS_KEY,
  WATERMARK_KEY,
} from "./vocabulary";

const KEY = "tessavon-last-user";
const PERSONAL_KEYS = [
  BUFFER_MODE_STORAGE_KEY,
  LEFT_FILM_KEY,
  NOTES_SAVED_KEY,
  NOTES_TO_TOOL_KEY,
  ORGANIZATION_IDS_KEY,
  SHARE_AUDIO_KEY,
  UPLOADED_VERSIONS_KEY,
  WATERMARK_KEY,
];

/**
 * For a sign-out, or when the next person signs in. Folders and workspaces bear the names of clients and films, and choices
 * decide who gets to see a film and its notes. Here, as the code that reads them may not be loaded in this page.
 */
export function forgetPersonalChoices(): void {
  const folders = browserStorage.keys().filter((key) => key.startsWith(DAM_NAV_STATE_PREFIX));
  for (const key of [...folders, ...PERSONAL_KEYS]) browserStorage.write(key, null);
}

let lastUserId = browserStorage.read(KEY);
/** Whether this tab's storage is that of the browser's last user, and not of somebody before. */
export const isTabOfLastUser = tabStorage.read(KEY) === lastUserId;
/** What this page holds in memory is its last user's. */
let hasHadUser = false;

const takeoversAtom = atom(0);

followAtom(userAtom, (user) => {
  if (!user) return;
  const hadUser = hasHadUser;
  hasHadUser = true;
  tabStorage.write(KEY, user.id);
  if (user.id === lastUserId) return;
  if (hadUser) runSignOutCleaners();
  if (lastUserId !== null) {
    forgetPersonalChoices();
    sharedStore.set(takeoversAtom, (count) => count + 1);
  }
  lastUserId = user.id;
  browserStorage.write(KEY, lastUserId);
});

/**
 * For what a sign-out would have cleared: a session can also expire, and the next person find it. Runs the task whenever
 * another user signs in than the one before; at once, if that has happened since the page was loaded.
 */
export const onNextUser = (forget: () => void): (() => void) =>
  followAtom(takeoversAtom, (count) => {
    if (count > 0) forget();
  });
