import { useEffect, useState } from "react";
import type { SourcePickerEntry } from "../../../src/shared/desktopApi";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { desktopBridge } from "../../platform/desktopBridge";
import { capturableWindows, type DesktopWindowEntry } from "./capturableWindows";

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
  const [windows, setWindows] = useState<DesktopWindowEntry[] | null>(null);

  useEffect(() => {
    let isWanted = true;
    const reported = new Set<string>();
    const list = async () => {
      const entries = (await desktopBridge()?.getSourcesWithThumbnails?.()) ?? [];
      for (const entry of entries) if (!reported.has(entry.id)) reportIcon(entry);
      for (const { id } of entries) reported.add(id);
      if (isWanted) setWindows(capturableWindows(entries));
    };
    // One after the other: macOS gives empty images to listings that overlap.
    let latest: Promise<void> = Promise.resolve();
    const refresh = () => {
      latest = latest
        .then(() => (isWanted ? list() : undefined))
        .catch((error: unknown) => {
          console.error("Failed to get desktop sources:", error);
          if (isWanted) setWindows((last) => last ?? []);
        });
    };
    refresh();
    window.addEventListener("focus", refresh);
    return () => {
      isWanted = false;
      window.removeEventListener("focus", refresh);
    };
  }, []);

  return windows;
}
