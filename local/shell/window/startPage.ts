import type { BrowserWindowConstructorOptions } from "electron";

const MARK = "start-page";

/** What shows before the application's page: its colour, so that no white flashes. */
export function startPage({ title = "", backgroundColor = "#fff" }: BrowserWindowConstructorOptions): string {
  const plain = (text: string): string => text.replace(/["<>&]/g, "");
  const page = `<title>${plain(title)}</title><body class="${MARK}" style="background:${plain(backgroundColor)}">`;
  return `data:text/html,${encodeURIComponent(page)}`;
}

/** The application knows nothing of this page: its loads and navigations are not reported. */
export function isStartPage(url: string): boolean {
  return url.startsWith("data:") && url.includes(MARK);
}
