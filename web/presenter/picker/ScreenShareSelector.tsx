import { useState } from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import {
  type DesktopWindowEntry,
  groupWindowsByApp,
  reportedWindow,
  type WindowGroup,
  type WindowPick,
} from "./capturableWindows";
import { LoadingWindowsNote, WindowGrid, WindowTile } from "./WindowTile";

interface ScreenShareSelectorProps {
  windows?: readonly DesktopWindowEntry[];
  /** They are being listed. */
  loading: boolean;
  temporaryScreenshareSource: WindowPick | null;
  setTemporaryScreenshareSource: (pick: WindowPick) => void;
  onViewModeChange?: (mode: "apps" | "windows") => void;
  /** The application whose windows are shown; without one all applications are. Kept here if it isn't given. */
  selectedApp?: WindowGroup | null;
  setSelectedApp?: (app: WindowGroup) => void;
}

export function ScreenShareSelector({
  windows = [],
  loading,
  temporaryScreenshareSource,
  setTemporaryScreenshareSource,
  onViewModeChange,
  ...given
}: ScreenShareSelectorProps) {
  const [ownApp, setOwnApp] = useState<WindowGroup | null>(null);
  const { selectedApp = ownApp, setSelectedApp = setOwnApp } = given;
  const picked = temporaryScreenshareSource?.window;

  function pick(window: DesktopWindowEntry) {
    setTemporaryScreenshareSource({ window });
    mixpanelService.track(MixpanelEvent.DesktopSelectScreenShareSource, {
      type: ["window"],
      source: reportedWindow(window),
    });
  }

  function showWindowsOf(app: WindowGroup) {
    setSelectedApp(app);
    onViewModeChange?.("windows");
  }

  if (loading) return <LoadingWindowsNote />;
  const apps = groupWindowsByApp(windows);
  if (selectedApp) {
    const open = apps.find(({ appName }) => appName === selectedApp.appName);
    return (
      <WindowGrid>
        {open?.windows.map((window) => (
          <WindowTile
            key={window.id}
            {...window}
            label={window.title}
            isChosen={picked?.id === window.id}
            onClick={() => pick(window)}
          />
        ))}
      </WindowGrid>
    );
  }
  if (apps.length === 0) {
    return <p className="grid h-40 place-items-center text-ink-muted">No applications available</p>;
  }
  return (
    <WindowGrid>
      {apps.map((app) => {
        const open = app.windows.filter(({ isClosed }) => !isClosed);
        const [only, ...others] = open;
        return (
          <WindowTile
            key={app.appName}
            {...app}
            label={app.appName}
            thumbnail={app.windows.find(({ thumbnail }) => thumbnail?.startsWith("data:"))?.thumbnail}
            count={open.length}
            isClosed={!only}
            isChosen={picked?.appName === app.appName}
            onClick={() => (only && others.length === 0 ? pick(only) : showWindowsOf(app))}
          />
        );
      })}
    </WindowGrid>
  );
}
