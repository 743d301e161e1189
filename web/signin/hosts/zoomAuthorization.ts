const STATE_ALPHABET = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";

/** One in-client authorisation. Zoom uses PKCE's plain method: the challenge is the verifier itself. */
export interface ZoomAttempt {
  state: string;
  codeVerifier: string;
}

function generateOAuthState(): string {
  const values = crypto.getRandomValues(new Uint32Array(16));
  return Array.from(values, (value) => STATE_ALPHABET[value % STATE_ALPHABET.length]).join("");
}

function generateCodeVerifier(): string {
  const base64 = btoa(String.fromCharCode(...crypto.getRandomValues(new Uint8Array(32))));
  return base64.replaceAll("+", "-").replaceAll("/", "_").replaceAll("=", "");
}

export function newZoomAttempt(): ZoomAttempt {
  return { state: generateOAuthState(), codeVerifier: generateCodeVerifier() };
}

type Decision =
  { kind: "cancelled" | "ignored" | "unrequested" } | { kind: "granted"; code: string; codeVerifier: string };

/** Not every client returns the state; one that differs belongs to an authorisation of somebody else. */
export function decideAuthorization(
  { result, code, state }: { result: boolean; code?: string; state?: string },
  pending: ZoomAttempt | null,
): Decision {
  const isForeign = Boolean(pending && state && state !== pending.state);
  if (!result) return { kind: isForeign ? "ignored" : "cancelled" };
  if (!code) return { kind: "ignored" };
  if (!pending || isForeign) return { kind: "unrequested" };
  return { kind: "granted", code, codeVerifier: pending.codeVerifier };
}
