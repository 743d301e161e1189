import { baseFileName } from "../../../lib/fileNames";
import { dropWatermarkOfSource } from "../../../streaming/setWatermark";
import { isFileWith } from "../../../streaming/sources";
import { streaming } from "../../../streaming/streaming";

/** The service may name a file with its folder. */
export const isStoredFile = (id: string) => isFileWith((key) => baseFileName(key) === baseFileName(id));

/** Ends the presentation of a stored file that is removed, and its selection. */
export async function withdrawFile(id: string): Promise<void> {
  if (await streaming.withdraw(isStoredFile(id))) dropWatermarkOfSource();
}
