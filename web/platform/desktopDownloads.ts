export interface DesktopDownload {
  id: string;
  title: string;
  subtitle: string;
  fileName: string;
  folder: string;
  /** A file of the theme's folder. */
  icon: string;
}

export const DESKTOP_DOWNLOADS: readonly DesktopDownload[] = [
  {
    id: "mac-arm64",
    title: "Download for macOS",
    subtitle: "Apple Silicon & Intel",
    fileName: "Tessavon+Quorvane-latest-universal.dmg",
    folder: "mac",
    icon: "mac-os.svg",
  },
  {
    id: "win",
    title: "Download for Windows",
    subtitle: "Windows 10 or later",
    fileName: "Tessavon+Quorvane+Setup+latest.exe",
    folder: "win",
    icon: "windows.svg",
  },
];

export function desktopDownloadUrl({ folder, fileName }: DesktopDownload): string {
  return `${window.location.origin}/platforms/latest/${folder}/${fileName}`;
}
