import { baseFileName } from "../../../lib/fileNames";
import { dropWatermarkOfSource } from "../../../streaming/setWatermark";
import { isFileWith } from "../../../streaming/sources";
import { streaming } from "../../../streaming/streaming";

/** Ends the presentation of a stored file that is removed, and its selection. */
export async function withdrawFile(id: string): Promise<void> {
  // The service may name a file with its folder.
  const isRemoved = isFileWith((key) => baseFileName(key) === baseFileName(id));
  if (await streaming.withdraw(isRemoved)) dropWatermarkOfSource();
}
