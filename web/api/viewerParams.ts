const SIGNATURE_PARAMS = ["X-Amz-Signature", "X-Amz-Credential", "Signature", "Key-Pair-Id", "Policy"];
const SIGNED_OR_CARRIED = [...SIGNATURE_PARAMS, "tsvv", "tsvr"];
const VIEWER_ID_COOKIE = "x-viewer-id";
const COOKIE_SECONDS = 86_400;

let viewerId: string | null = null;
let viewerRoomId: string | null = null;

export function setViewerIdParam(id: string | null | undefined): void {
  viewerId = id || null;
}

export function setViewerRoomParam(id: string | null | undefined): void {
  viewerRoomId = id || null;
}

/** The service reads the cookie on media requests that carry neither headers nor parameters of ours. */
export function writeViewerCookie(id: string | null): void {
  const lifetime = id === null ? 0 : COOKIE_SECONDS;
  // biome-ignore lint/suspicious/noDocumentCookie: the Cookie Store API is missing in Safari and Firefox
  document.cookie = `${VIEWER_ID_COOKIE}=${id ?? ""}; path=/; secure; samesite=strict; max-age=${lifetime}`;
}

/** Tells the service's media servers for which room the following requests are made. */
export function announceRoom(roomId: string): void {
  const secure = window.location.protocol === "https:" ? "; secure" : "";
  // biome-ignore lint/suspicious/noDocumentCookie: the Cookie Store API is asynchronous, and missing in older Safari
  document.cookie = `x-room-id=${encodeURIComponent(roomId)}; path=/; samesite=lax; max-age=${COOKIE_SECONDS}${secure}`;
  setViewerRoomParam(roomId);
  // A tab can stay open for longer than the cookie lasts.
  if (viewerId) writeViewerCookie(viewerId);
}

/** Media of the service, except URLs whose signature would break with another parameter. */
export function acceptsViewerParams(url: string): boolean {
  if (!url || url.startsWith("blob:") || url.startsWith("data:")) return false;
  if (!URL.canParse(url, window.location.origin)) return false;
  const address = new URL(url, window.location.origin);
  if (!/^https?:$/.test(address.protocol)) return false;
  const path = address.pathname;
  if (!/^\/(dam|dam-byos3|mediamtx|out\/v1)(\/|$)/.test(path) || path.includes("/api/")) return false;
  if (path.startsWith("/mediamtx/") && path.includes("/whip/")) return false;
  return !SIGNED_OR_CARRIED.some((name) => address.searchParams.has(name));
}

/** Tells the service's media servers who watches, and in which room. */
export function withViewerParams(url: string): string {
  if ((!viewerId && !viewerRoomId) || !acceptsViewerParams(url)) return url;
  const params = [
    ...(viewerId ? [`tsvv=${encodeURIComponent(viewerId)}`] : []),
    ...(viewerRoomId ? [`tsvr=${encodeURIComponent(viewerRoomId)}`] : []),
  ];
  return withQuery(url, params.join("&"));
}

/** Makes a retry bypass caches. A blob URL or a signed one must not change. */
export function withCacheMarker(url: string, name: string, value: number): string {
  if (/^(blob|data):/.test(url) || !URL.canParse(url, window.location.origin)) return url;
  const { searchParams } = new URL(url, window.location.origin);
  return SIGNATURE_PARAMS.some((param) => searchParams.has(param)) ? url : withQuery(url, `${name}=${value}`);
}

function withQuery(url: string, query: string): string {
  const [base = "", ...fragment] = url.split("#");
  const joint = !base.includes("?") ? "?" : /[?&]$/.test(base) ? "" : "&";
  return [`${base}${joint}${query}`, ...fragment].join("#");
}
