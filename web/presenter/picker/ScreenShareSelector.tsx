import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import {
  type DesktopWindowEntry,
  groupWindowsByApp,
  reportedWindow,
  type WindowGroup,
} from "./capturableWindows";
import { LoadingWindowsNote, WindowGrid, WindowTile } from "./WindowTile";

interface ScreenShareSelectorProps {
  /** Null while they are listed. */
  windows: readonly DesktopWindowEntry[] | null;
  temporaryScreenshareSource: DesktopWindowEntry | null;
  setTemporaryScreenshareSource: (window: DesktopWindowEntry) => void;
  /** The application whose windows are shown; without one all applications are. */
  selectedApp: WindowGroup | null;
  setSelectedApp: (app: WindowGroup) => void;
}

export function ScreenShareSelector({
  windows,
  temporaryScreenshareSource,
  setTemporaryScreenshareSource,
  selectedApp,
  setSelectedApp,
}: ScreenShareSelectorProps) {
  function pick(window: DesktopWindowEntry) {
    setTemporaryScreenshareSource(window);
    mixpanelService.track(MixpanelEvent.DesktopSelectScreenShareSource, {
      type: ["window"],
      source: reportedWindow(window),
    });
  }

  if (!windows) return <LoadingWindowsNote />;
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
            isChosen={temporaryScreenshareSource?.id === window.id}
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
            isChosen={temporaryScreenshareSource?.appName === app.appName}
            onClick={() => (only && others.length === 0 ? pick(only) : setSelectedApp(app))}
          />
        );
      })}
    </WindowGrid>
  );
}
