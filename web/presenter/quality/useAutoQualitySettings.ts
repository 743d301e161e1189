import { useEffect, useRef } from "react";
import { streamingStatusAtom } from "../../stores/activityState";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { autoDetectSettingsAtom } from "../../streaming/store/streamingState";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { applyOutput } from "./applyOutput";
import { automaticOutput } from "./streamQuality";

/** Sends each source as large and as smooth as it is. */
export function useAutoQualitySettings(isEnabled: boolean): void {
  const source = useAtomValue(streamingStatusAtom).source?.video;
  const output = isEnabled ? automaticOutput(source) : undefined;
  const key = output && [output.width, output.height, output.fps, output.bitrate].join();
  const applied = useRef<string | undefined>(undefined);

  useEffect(() => {
    if (!isEnabled) applied.current = undefined;
    if (!output || key === applied.current || !applyOutput(output)) return;
    applied.current = key;
    // Also in force where no choice is offered. What was chosen by hand then waits until it is again.
    if (!sharedStore.get(autoDetectSettingsAtom)) return;
    streamingStoreActions.setCurrentResolution("source");
    streamingStoreActions.setCurrentFps("source");
  }, [isEnabled, key, output]);
}
