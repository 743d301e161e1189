import { useCallback, useEffect, useRef } from "react";
import { browserStorage } from "../../platform/browserStorage";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { presentedSourceAtom } from "../../stores/presentation";
import { pipelineOf, type SelectedSource, selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore, useAtomGetter, useAtomValue } from "../../stores/sharedStore";
import { isHdrReinitInProgress, setHdrReinitDeadline } from "../store/streamingGuards";
import { hdrEnabledAtom } from "../store/streamingState";

/** For a moment the engine still sends statuses about the source before. */
const SETTLE_MS = 100;

// Earlier versions kept the choice between launches.
browserStorage.write("tessavon-quorvane-hdr-enabled", null);

function sendFlag(isEnabled: boolean): void {
  try {
    getDesktopBridge()?.setHdrEnabled(isEnabled);
  } catch (error) {
    console.warn("[useHdrMode] The engine could not be told:", error);
  }
}

async function selectAgain(source: SelectedSource | null): Promise<void> {
  const engine = getDesktopBridge()?.streaming;
  if (source?.type === "window" && source.windowId !== undefined) {
    await engine?.selectWindowSource(source.windowId);
  } else if (source?.type === "screen" && source.displayId !== undefined) {
    await engine?.selectScreenSource(source.displayId);
  } else if (source?.type === "file" && source.filePath) {
    await engine?.selectFileSource(source.filePath);
  }
}

/** What viewers see comes first: the selection may already be the next one. */
function engineSource(): SelectedSource | null {
  const presented = sharedStore.get(presentedSourceAtom);
  return presented && pipelineOf(presented) === "engine" ? presented : sharedStore.get(selectedSourceAtom);
}

let latestReinit = 0;

/** A capturer keeps the dynamic range it was created with, so the source is selected again. */
async function reinitSource(): Promise<void> {
  const engine = getDesktopBridge()?.streaming;
  if (!engine || !engineSource()) return setHdrReinitDeadline(0);
  latestReinit += 1;
  const number = latestReinit;
  setHdrReinitDeadline(Number.POSITIVE_INFINITY);
  try {
    await engine.clearSource();
    if (number !== latestReinit) return;
    // Read now: the presenter may have picked another source meanwhile.
    await selectAgain(engineSource()).catch((error) =>
      console.warn("[useHdrMode] The source could not be selected again:", error),
    );
    if (number === latestReinit) setHdrReinitDeadline(Date.now() + SETTLE_MS);
  } catch (error) {
    console.warn("[useHdrMode] The source could not be cleared:", error);
    setHdrReinitDeadline(0);
  }
}

export function useHdrMode() {
  const isEnabled = useAtomValue(hdrEnabledAtom);
  const selection = useAtomValue(selectedSourceAtom);
  const applied = useRef(isEnabled);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the engine is told again with each source.
  useEffect(() => {
    sendFlag(isEnabled);
    if (applied.current === isEnabled) return;
    applied.current = isEnabled;
    void reinitSource();
  }, [isEnabled, selection]);

  const getEnabled = useAtomGetter(hdrEnabledAtom);
  const setEnabled = useCallback(
    (flag: boolean) => {
      if (isHdrReinitInProgress() || flag === getEnabled()) return;
      setHdrReinitDeadline(Number.POSITIVE_INFINITY);
      sharedStore.set(hdrEnabledAtom, flag);
    },
    [getEnabled],
  );

  return { isEnabled, setEnabled, isReinitializing: isHdrReinitInProgress() };
}
