import { buildId } from "./buildInfo";
import { getDesktopBridge } from "./getDesktopBridge";

/** How every request of the page names itself, also those sent outside the API client. */
export function clientHeaders(): Record<string, string> {
  const bridge = getDesktopBridge();
  const headers: Record<string, string> = {
    "x-tessavon-client": bridge ? "desktop" : "web",
    "x-tessavon-build": buildId,
  };
  const version: unknown = bridge?.appVersion;
  if (typeof version === "string" && version) headers["x-tessavon-desktop-version"] = version;
  return headers;
}
