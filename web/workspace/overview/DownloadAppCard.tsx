import type { ReactNode } from "react";
import { downloadDesktopApp } from "../../analytics/downloadDesktopApp";
import { DESKTOP_DOWNLOADS } from "../../platform/desktopDownloads";
import { DownloadTile } from "../../ui/DownloadTile";
import { PortalCard } from "../common/PortalCard";

interface DownloadAppCardProps {
  title: string;
  action?: ReactNode;
}

export function DownloadAppCard({ title, action }: DownloadAppCardProps) {
  return (
    <PortalCard title={title} action={action} className="gap-2 pb-4">
      <div className="grid grid-cols-[repeat(auto-fit,minmax(min(100%,320px),1fr))] gap-x-10 gap-y-0.5">
        {DESKTOP_DOWNLOADS.map((download) => (
          <DownloadTile
            key={download.id}
            title={download.title}
            subtitle={download.subtitle}
            icon={download.icon}
            onClick={() => downloadDesktopApp(download, { track: true })}
          />
        ))}
      </div>
    </PortalCard>
  );
}
