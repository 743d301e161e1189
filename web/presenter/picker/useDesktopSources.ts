import { useEffect, useMemo, useState } from "react";
import type { SourcePickerEntry } from "../../../src/shared/desktopApi";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { capturableWindows, listedAnew, type PickerEntry } from "./capturableWindows";

interface IconDiagnostics {
  os?: string;
  branch?: unknown;
  hasIcon?: unknown;
  durationMs?: unknown;
  failureStage?: unknown;
}

function reportIcon({ id, appName, iconDebug, _resolvedAppName }: SourcePickerEntry): void {
  if (!iconDebug) return;
  const { branch, hasIcon, durationMs, failureStage, os } = iconDebug as IconDiagnostics;
  mixpanelService.track(MixpanelEvent.DesktopAppIconResolved, {
    branch,
    hasIcon,
    durationMs,
    appName: _resolvedAppName || appName || "unknown",
    sourceType: id.startsWith("screen:") ? "screen" : "window",
    os,
    ...(failureStage !== undefined && { failureStage }),
  });
}

/** What can be captured, also what the presenter opens meanwhile; null until it is listed. `onListed` hears of each once. */
export function useListedSources(
  isOpen = true,
  onListed?: (entry: SourcePickerEntry) => void,
): readonly PickerEntry[] | null {
  const [sources, setSources] = useState<readonly PickerEntry[] | null>(null);

  useEffect(() => {
    if (!isOpen) return;
    let isWanted = true;
    const known = new Set<string>();
    const list = async () => {
      try {
        const entries = (await getDesktopBridge()?.getSourcesWithThumbnails()) ?? [];
        for (const entry of entries) if (!known.has(entry.id)) onListed?.(entry);
        for (const { id } of entries) known.add(id);
        if (isWanted) setSources((last) => listedAnew(last, entries));
      } catch (error) {
        console.error("Failed to get desktop sources:", error);
        if (isWanted) setSources((last) => last ?? []);
      }
    };
    // One after the other: macOS gives empty images to listings that overlap.
    let latest = Promise.resolve();
    const relist = () => {
      latest = latest.then(() => (isWanted ? list() : undefined));
    };
    relist();
    // In another program, windows can have been opened or closed.
    window.addEventListener("focus", relist);
    return () => {
      isWanted = false;
      window.removeEventListener("focus", relist);
      setSources(null);
    };
  }, [isOpen, onListed]);

  return sources;
}

/** The picker of windows. Each time it opens it lists what is open at that moment. */
export function useDesktopSources() {
  const [showScreenShareModal, setShowScreenShareModal] = useState(false);
  const sources = useListedSources(showScreenShareModal, reportIcon);
  const windows = useMemo(() => capturableWindows(sources ?? []), [sources]);
  return {
    showScreenShareModal,
    setShowScreenShareModal,
    windows,
    loadingSources: showScreenShareModal && sources === null,
    /** Also forgets what was listed. */
    reset: () => setShowScreenShareModal(false),
  };
}
