import { useEffect, useMemo, useState } from "react";
import type { SourcePickerEntry } from "../../../src/shared/desktopApi";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import {
  capturableWindows,
  type DesktopWindowEntry,
  listedAnew,
  type PickerEntry,
} from "./capturableWindows";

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
export function useDesktopSources(
  onListed?: (entry: SourcePickerEntry) => void,
): readonly PickerEntry[] | null {
  const [sources, setSources] = useState<readonly PickerEntry[] | null>(null);

  useEffect(() => {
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
    };
  }, [onListed]);

  return sources;
}

export function useCapturableWindows(): DesktopWindowEntry[] | null {
  const sources = useDesktopSources(reportIcon);
  return useMemo(() => sources && capturableWindows(sources), [sources]);
}
