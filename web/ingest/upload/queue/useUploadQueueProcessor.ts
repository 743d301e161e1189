import { useEffect, useState } from "react";
import { atom, sharedStore, useAtomValue } from "../../../stores/sharedStore";
import { useProgressiveHLS } from "../engine/useProgressiveHLS";
import { followDeliveryChanges } from "./cleanupOnBufferModeSwitch";
import { UploadQueueProcessor } from "./UploadQueueProcessor";
import { uploadQueue } from "./uploadQueue";
import { useUploadCancelOnUnload } from "./useUploadCancelOnUnload";
import { useUploadQueueSocketEvents } from "./useUploadQueueSocketEvents";

/** Only the first one runs: two processors over one queue would upload a file twice. */
const mountedProcessorsAtom = atom<UploadQueueProcessor[]>([]);

/** Runs the upload queue while mounted. It renders with every segment, so mount it in a component of its own. */
export function useUploadQueueProcessor() {
  const [processor] = useState(() => new UploadQueueProcessor());
  const progressiveHLS = useProgressiveHLS(processor);
  const { check, start, pause, cleanup } = progressiveHLS;
  const isRunning = useAtomValue(mountedProcessorsAtom)[0] === processor;

  useEffect(() => {
    sharedStore.set(mountedProcessorsAtom, (all) => [...all, processor]);
    return () => sharedStore.set(mountedProcessorsAtom, (all) => all.filter((one) => one !== processor));
  }, [processor]);
  useEffect(
    () => (isRunning ? processor.run({ check, start, pause, cleanup }) : undefined),
    [isRunning, processor, check, start, pause, cleanup],
  );
  useUploadQueueSocketEvents(isRunning);
  useUploadCancelOnUnload(isRunning);
  useEffect(() => (isRunning ? followDeliveryChanges() : undefined), [isRunning]);

  return { cancelCurrentUpload: uploadQueue.abortCurrentUpload, progressiveHLS };
}
