import { useEffect, useState } from "react";
import { atom, sharedStore, useAtomValue } from "../../../stores/sharedStore";
import { HlsSegmenter } from "../engine/HlsSegmenter";
import { followDeliveryChanges } from "./cleanupOnBufferModeSwitch";
import { UploadQueueProcessor } from "./UploadQueueProcessor";
import { useUploadCancelOnUnload } from "./useUploadCancelOnUnload";
import { useUploadQueueSocketEvents } from "./useUploadQueueSocketEvents";

/** Only the first one runs: two processors over one queue would upload a file twice. */
const mountedProcessorsAtom = atom<UploadQueueProcessor[]>([]);

/** Runs the upload queue while mounted. */
export function useUploadQueueProcessor(): void {
  const [processor] = useState(() => new UploadQueueProcessor());
  const isRunning = useAtomValue(mountedProcessorsAtom)[0] === processor;

  useEffect(() => {
    sharedStore.set(mountedProcessorsAtom, (all) => [...all, processor]);
    return () => sharedStore.set(mountedProcessorsAtom, (all) => all.filter((one) => one !== processor));
  }, [processor]);
  useEffect(
    () => (isRunning ? processor.run(new HlsSegmenter(processor)) : undefined),
    [isRunning, processor],
  );
  useUploadQueueSocketEvents(isRunning);
  useUploadCancelOnUnload(isRunning);
  useEffect(() => (isRunning ? followDeliveryChanges() : undefined), [isRunning]);
}
