import { onNextUser } from "./formerUser";
import { keepFileFacts } from "./keptFileFacts";
import { atom } from "./sharedStore";
import { UPLOADED_VERSIONS_KEY } from "./vocabulary";

interface UploadedVersion {
  /** When the file was last changed before its upload, in milliseconds. */
  modifiedAt: number;
  /** Where it lay. Known to the desktop app. */
  path: string;
}

const versions = keepFileFacts<UploadedVersion>(UPLOADED_VERSIONS_KEY);

/** Tells a stored film from its other versions, which can have the same name and size. */
export const { ofFileAtom: uploadedVersionOfAtom, note: noteUploadedVersion } = versions;

/** Names nobody and nothing, so that it can outlast a sign-out, which ends the upload of the next version. */
export const REPLACED_FILMS_KEY = "tessavon-replaced-films";
const replacements = keepFileFacts<{ isReplaced: boolean }>(REPLACED_FILMS_KEY);

/** Whether the presenter has picked another version in place of this stored film. */
export const isFormerVersionAtom = atom((get) => {
  const of = get(replacements.ofFileAtom);
  return (s3Key: string): boolean => of(s3Key).isReplaced === true;
});
export const noteReplaced = (s3Key: string): void => replacements.note(s3Key, { isReplaced: true });
export const forgetReplaced = replacements.forget;

/** For a film that was deleted. */
export function forgetVersion(s3Key: string): void {
  versions.forget(s3Key);
  replacements.forget(s3Key);
}

// Folders bear the names of clients. What this page has read would be stored again.
onNextUser(versions.forgetAll);
