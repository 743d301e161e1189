import { captureMessage } from "../platform/crashReports";
import { apiErrorCode } from "./errors";
import { postJson } from "./jsonRequests";
import { record } from "./readJson";

const TIMEOUT_MS = 5_000;

/** Never fails: without a ticket the storage provider's connection goes by the session cookie alone. */
export async function createConnectTicket(): Promise<string | null> {
  try {
    const read = record<{ ticket?: string }>();
    const { ticket } = await postJson("/auth/dam/connect-ticket", {}, read, { timeout: TIMEOUT_MS });
    return ticket || null;
  } catch (error) {
    if (apiErrorCode(error) === "origin_not_allowed") reportRefusedOrigin(window.location.origin);
    else console.warn("[DAM] Connect ticket mint failed; falling back to cookie identity");
    return null;
  }
}

function reportRefusedOrigin(origin: string): void {
  const detail = `origin ${origin} was refused by the connect-ticket mint`;
  console.error(`[DAM] ${detail}`);
  captureMessage("DAM connect ticket mint refused (origin mismatch)", {
    level: "error",
    tags: { source: "dam-connect-ticket", reason: "origin-mismatch" },
    extra: { detail, origin },
  });
}
