/** Only pages of the application's own origin, and local file pages, may talk to the desktop process. */
export function isTrustedUrl(pageUrl: unknown, startUrl: string): boolean {
  if (typeof pageUrl !== "string" || !URL.canParse(pageUrl)) return false;
  const page = new URL(pageUrl);
  if (page.protocol === "file:") return true;
  return URL.canParse(startUrl) && page.origin !== "null" && page.origin === new URL(startUrl).origin;
}
