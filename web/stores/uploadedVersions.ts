import { onNextUser } from "./formerUser";
import { keepFileFacts } from "./keptFileFacts";
import { UPLOADED_VERSIONS_KEY } from "./vocabulary";

export interface UploadedVersion {
  /** When the file was last changed before its upload, in milliseconds. */
  modifiedAt: number;
  /** Of the file as it was picked: the service is told that of a rewrapped copy. */
  size: number;
  /** Where it lay. Known to the desktop app. */
  path: string;
  /** When it was picked: its place in the lists. */
  addedAt: number;
}

const versions = keepFileFacts<UploadedVersion>(UPLOADED_VERSIONS_KEY);

/** Tells a film in storage or in a channel from its other cuts, which can have the same name and size. */
export const {
  ofFileAtom: uploadedVersionOfAtom,
  note: noteUploadedVersion,
  /** For a film that was deleted. */
  forget: forgetVersion,
} = versions;

export const isPathOfStoredFilm = (path: string): boolean => versions.isAnyFile((one) => one.path === path);

// Folders bear the names of clients. What this page has read would be stored again.
onNextUser(versions.forgetAll);
