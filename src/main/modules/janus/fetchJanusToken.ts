import { desktopApiClient } from "../http/desktopApiClient";

/** A short-lived token for the gateway, given to whoever is signed in. */
export async function fetchJanusToken(): Promise<string> {
  const { data } = await desktopApiClient.get<{ token?: unknown } | null>("/auth/janus");
  if (typeof data?.token !== "string" || data.token === "") {
    throw new Error("Invalid token response from backend");
  }
  return data.token;
}
