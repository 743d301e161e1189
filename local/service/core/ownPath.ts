/** The path to return to, or "/" when the URL leads to another site. */
export function ownPath(address: string | undefined, origin: string): string {
  if (!address) return "/";
  try {
    const url = new URL(address, origin);
    if (url.origin !== new URL(origin).origin) return "/";
    // "//host" would be another site again once it stands alone.
    return url.pathname.replace(/^\/{2,}/, "/") + url.search + url.hash;
  } catch {
    return "/";
  }
}
