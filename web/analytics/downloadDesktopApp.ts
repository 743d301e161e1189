import { type DesktopDownload, desktopDownloadUrl } from "../platform/desktopDownloads";
import { MixpanelEvent } from "./events";
import { mixpanelService } from "./service";

export function downloadDesktopApp(download: DesktopDownload, { track }: { track: boolean }): void {
  if (track) mixpanelService.track(MixpanelEvent.DashboardDownloadApp, { platformId: download.id });
  window.location.assign(desktopDownloadUrl(download));
}
