import { useEffect, useMemo, useState } from "react";
import type { SourcePickerEntry } from "../../../src/shared/desktopApi";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { desktopBridge } from "../../platform/desktopBridge";
import {
  capturableWindows,
  type DesktopWindowEntry,
  listedAnew,
  type PickerEntry,
} from "./capturableWindows";
import { relistOnFocus } from "./relistOnFocus";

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

/** The windows that are open, also those that the presenter opens meanwhile; null until they are listed. */
export function useCapturableWindows(): DesktopWindowEntry[] | null {
  const [sources, setSources] = useState<readonly PickerEntry[] | null>(null);

  useEffect(() => {
    let isWanted = true;
    const reported = new Set<string>();
    const list = async () => {
      try {
        const entries = (await desktopBridge()?.getSourcesWithThumbnails?.()) ?? [];
        for (const entry of entries) if (!reported.has(entry.id)) reportIcon(entry);
        for (const { id } of entries) reported.add(id);
        if (isWanted) setSources((last) => listedAnew(last, entries));
      } catch (error) {
        console.error("Failed to get desktop sources:", error);
        if (isWanted) setSources((last) => last ?? []);
      }
    };
    const stopListing = relistOnFocus(list, { startsNow: true });
    return () => {
      isWanted = false;
      stopListing();
    };
  }, []);

  return useMemo(() => sources && capturableWindows(sources), [sources]);
}
