import { errorText } from "../core/errorText";
import { createLogger } from "../core/logging";
import { desktopApiClient } from "../http/desktopApiClient";

const log = createLogger("JanusHelper");

/** A short-lived token for the gateway, given to whoever is signed in. */
export async function fetchJanusToken(): Promise<string> {
  try {
    const { data } = await desktopApiClient.get<{ token?: unknown } | null>("/auth/janus");
    if (typeof data?.token !== "string" || data.token === "") {
      throw new Error("Invalid token response from backend");
    }
    return data.token;
  } catch (error) {
    log.error("Failed to fetch Janus token:", errorText(error));
    throw error;
  }
}
