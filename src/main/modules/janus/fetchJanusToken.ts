import { errorText } from "../core/errorText";
import { createLogger } from "../core/logging";

const log = createLogger("ApiClient");

const TIMEOUT_MS = 10_000;

interface ServiceAccess {
  /** The service's. */
  origin: string;
  appVersion: string;
  /** The "Cookie" header for an origin, or none when nobody is signed in. */
  signInCookie(origin: string): Promise<string | undefined>;
  fetch(url: string, init: RequestInit): Promise<Response>;
}

/** A short-lived token for the gateway, given to whoever is signed in. */
export async function fetchJanusToken({
  origin,
  appVersion,
  signInCookie,
  fetch,
}: ServiceAccess): Promise<string> {
  // Without the cookie the service refuses the request, which the caller handles.
  const cookie = await signInCookie(origin).catch((error) =>
    log.warn("Failed to attach session cookie to API request:", errorText(error)),
  );
  const response = await fetch(`${origin}/api/v1/auth/janus`, {
    headers: {
      "Content-Type": "application/json",
      "x-tessavon-client": "desktop",
      ...(appVersion && { "x-tessavon-desktop-version": appVersion }),
      ...(cookie && { Cookie: cookie }),
    },
    signal: AbortSignal.timeout(TIMEOUT_MS),
  });
  const text = await response.text();
  if (!response.ok) throw new Error(`Request failed with status code ${response.status}`);
  const token = readToken(text);
  if (typeof token !== "string" || token === "") throw new Error("Invalid token response from backend");
  return token;
}

function readToken(answer: string): unknown {
  try {
    return JSON.parse(answer)?.token;
  } catch {
    return undefined;
  }
}
