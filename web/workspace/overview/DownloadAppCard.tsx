import type { ReactNode } from "react";
import { downloadDesktopApp } from "../../analytics/downloadDesktopApp";
import { DESKTOP_DOWNLOADS } from "../../platform/desktopDownloads";
import { DownloadTile } from "../../ui/DownloadTile";
import { mergeClassNames } from "../../ui/mergeClassNames";
import { PortalCard } from "../common/PortalCard";

interface DownloadAppCardProps {
  title: string;
  action?: ReactNode;
  className?: string;
}

export function DownloadAppCard({ title, action, className }: DownloadAppCardProps) {
  return (
    <PortalCard title={title} action={action} className={mergeClassNames("gap-2 pb-4", className)}>
      <div className="flex flex-col gap-0.5">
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
