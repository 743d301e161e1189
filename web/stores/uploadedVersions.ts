import { keepFileFacts } from "./keptFileFacts";

interface UploadedVersion {
  /** When the file was last changed before its upload, in milliseconds. */
  modifiedAt: number;
}

/** Tells a stored film from its other versions, which can have the same name and size. */
export const { ofFileAtom: uploadedVersionOfAtom, note: noteUploadedVersion } =
  keepFileFacts<UploadedVersion>("tessavon-uploaded-versions");
