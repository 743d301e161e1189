import { onNextUser } from "./formerUser";
import { keepFileFacts } from "./keptFileFacts";
import { UPLOADED_VERSIONS_KEY } from "./vocabulary";

interface UploadedVersion {
  /** When the file was last changed before its upload, in milliseconds. */
  modifiedAt: number;
  /** Where it lay. Known to the desktop app. */
  path: string;
}

const versions = keepFileFacts<UploadedVersion>(UPLOADED_VERSIONS_KEY);

/** Tells a stored film from its other versions, which can have the same name and size. */
export const {
  ofFileAtom: uploadedVersionOfAtom,
  note: noteUploadedVersion,
  forget: forgetUploadedVersion,
} = versions;

// Folders bear the names of clients. What this page has read would be stored again.
onNextUser(versions.forgetAll);
