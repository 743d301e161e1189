import { Monitor } from "lucide-react";
import { type ReactNode, useEffect } from "react";
import { useSearchParams } from "react-router";
import { downloadDesktopApp } from "../analytics/downloadDesktopApp";
import { MixpanelEvent } from "../analytics/events";
import { mixpanelService } from "../analytics/service";
import { DESKTOP_DOWNLOADS } from "../platform/desktopDownloads";
import { settings } from "../platform/settings";
import { useTheme } from "../stores/themeState";
import { Button } from "../ui/Button";
import { DownloadTile } from "../ui/DownloadTile";
import { Spinner } from "../ui/Spinner";
import { ThemeMenu } from "../ui/ThemeMenu";
import { desktopHandoffPath } from "./desktopHandoffPath";
import { useOpenDesktopApp } from "./useOpenDesktopApp";

type ScreenEvents = { opened: MixpanelEvent; closed?: MixpanelEvent };

function screenEvents(query: URLSearchParams): ScreenEvents {
  if (query.has("code")) {
    return {
      opened: MixpanelEvent.WebappLoginSuccessScreenOpen,
      closed: MixpanelEvent.WebappLoginSuccessScreenClose,
    };
  }
  if (query.has("damType")) return { opened: MixpanelEvent.WebappOpenDAMOAuthSuccessScreen };
  return {
    opened: MixpanelEvent.WebappOpenOpenDesktopScreen,
    closed: MixpanelEvent.WebappCloseOpenDesktopScreen,
  };
}

function Screen({ children }: { children: ReactNode }) {
  return (
    <main className="relative grid min-h-screen place-items-center p-6">
      <ThemeMenu className="absolute top-4 right-4" />
      <div className="flex w-full max-w-[400px] flex-col items-center gap-2 text-center text-balance">
        {children}
      </div>
    </main>
  );
}

function ConnectedView({ onOpen }: { onOpen: () => void }) {
  return (
    <Screen>
      <h1 className="text-heading">You're connected</h1>
      <p className="text-ink-muted">
        Download the Quorvane app to continue. You can close this tab once Quorvane opens.
      </p>
      <Button className="mt-6" onClick={onOpen}>
        Open desktop app
      </Button>
      <div className="mt-8 flex w-full flex-col gap-1 border-t border-line pt-6">
        {DESKTOP_DOWNLOADS.map((download) => (
          <DownloadTile
            key={download.id}
            title={download.title}
            subtitle={download.subtitle}
            icon={download.icon}
            onClick={() => downloadDesktopApp(download, { track: false })}
          />
        ))}
      </div>
    </Screen>
  );
}

function LaunchingView({ onOpen }: { onOpen: () => void }) {
  const { theme } = useTheme();
  return (
    <Screen>
      <img src={`/themed/${theme}/tessavon-full-logo.svg`} alt="Tessavon Quorvane" className="mb-8 h-8" />
      <Spinner size={40} />
      <h1 className="mt-4 text-h2">Launching application...</h1>
      <p className="text-ink-muted">Click the button below if the app didn't open automatically</p>
      <Button variant="secondary" className="mt-6" onClick={onOpen}>
        <Monitor size={16} aria-hidden />
        Open Tessavon Quorvane
      </Button>
      {settings.downloadSectionUrl && (
        <p className="mt-8 text-body-sm text-ink-muted">
          If you don't have the application yet, please download it to get started.{" "}
          <a
            href={settings.downloadSectionUrl}
            target="_blank"
            rel="noopener noreferrer"
            className="font-medium text-accent hover:underline"
          >
            Download the app now
          </a>
        </p>
      )}
    </Screen>
  );
}

/** Hands on from the system browser to the desktop app, with what the app needs. */
export default function OpenDesktopPage() {
  const [query] = useSearchParams();
  const { handleOpenDesktopApp } = useOpenDesktopApp(desktopHandoffPath(query));
  const { opened, closed } = screenEvents(query);

  useEffect(() => {
    mixpanelService.track(opened);
    return () => {
      if (closed) mixpanelService.track(closed);
    };
  }, [opened, closed]);

  const open = () => {
    mixpanelService.track(MixpanelEvent.WebappClickOpenDesktopApp);
    handleOpenDesktopApp();
  };
  const isConnected = query.has("code") || query.has("damType");
  return isConnected ? <ConnectedView onOpen={open} /> : <LaunchingView onOpen={open} />;
}
