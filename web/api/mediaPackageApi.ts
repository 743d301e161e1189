import { clientHeaders } from "../platform/clientHeaders";
import { sessionBearerHeaders } from "../platform/sessionBearer";
import { organizationHeader } from "../stores/workspaceState";
import { apiPath } from "./apiPath";

/** A MediaPackage channel that holds one buffered file. */
export interface MediaPackageChannel {
  channelId: string;
  fileId?: string;
  fileName?: string;
  /** "cloud" for a file from cloud storage. */
  source?: string;
  /** "ingesting" while segments are still being pushed. */
  status?: string;
  segmentDurationSeconds?: number;
  directPlaybackUrl?: string;
  cloudfrontPlaybackUrl?: string;
  thumbnailUrl?: string;
  /** The file's duration in seconds, as the service knows it. */
  metadataDuration?: number;
}

const mediaPackagePath = (path: string) => `/api/v1/mediapackage${path}`;

/** Adds the session's headers to requests for the service; any other URL is fetched unchanged. */
export function authorizedFetch(url: string, options: RequestInit = {}): Promise<Response> {
  if (!url.startsWith("/") && !url.includes("/api/")) return fetch(url, options);
  const headers = new Headers(options.headers);
  const session = { ...sessionBearerHeaders(), ...organizationHeader(), ...clientHeaders() };
  for (const [name, value] of Object.entries(session)) headers.set(name, value);
  return fetch(url, { ...options, headers });
}

/** Callers recognise a refusal by the status at the start of the error's message. */
async function readJsonOrThrow<Body>(response: Response): Promise<Body> {
  if (!response.ok) {
    const text = await response.text().catch(() => "");
    throw new Error(`${response.status} ${response.statusText}${text && ` — ${text}`}`);
  }
  return (response.status === 204 ? undefined : await response.json()) as Body;
}

async function request<Body>(path: string, options?: RequestInit): Promise<Body> {
  const response = await authorizedFetch(mediaPackagePath(path), { ...options, credentials: "include" });
  return readJsonOrThrow<Body>(response);
}

export const mediaPackageApi = {
  getChannel: (channelId: string) => request<MediaPackageChannel>(apiPath`/channels/${channelId}`),
};
