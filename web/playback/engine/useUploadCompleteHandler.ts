import { useEffect } from "react";
import { streamNameFromFile } from "../../lib/fileNames";
import { onUploadComplete } from "../../stores/uploadComplete";
import type { DAMClient } from "../sync/damClient";

/** The page that has uploaded all of a file knows it before its player's next playlist says so. */
export function useUploadCompleteHandler(client: DAMClient): void {
  useEffect(
    () =>
      onUploadComplete((assetId) => {
        const { assetId: playing, drmConfig } = client.getDAMStreamData();
        // An encrypted copy may still be growing.
        if (!playing || drmConfig) return;
        if (streamNameFromFile(playing) === streamNameFromFile(assetId)) client.noteComplete();
      }),
    [client],
  );
}
