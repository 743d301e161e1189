/*
 * Keeps one token per provider in a module-level map, from which damRequestConfig builds request
 * headers, and empties it through onNextUser.
 */
import { onNextUser } from "../stores/formerUser";
import type { DamType } from "../stores/vocabulary";
import type { RequestOptions } from "./client";
import { isMeetOnSafari } from "./requestPlatform";

/** Stand for the provider session's cookie where cookies do not arrive. */
const sessionTokens = new Map<DamType, string>();

export function setDamSessionToken(damType: DamType, token: string | null | undefined): void {
  // A null, undefined or empty token leaves the earlier one in place; removal goes through the
  // clear functions.
  if (token) sessionTokens.set(damType, token);
}

export function getDamSessionToken(damType: DamType): string | undefined {
  return sessionTokens.get(damType);
}

export function clearDamSessionToken(damType: DamType): void {
  sessionTokens.delete(damType);
}

/** The next user must not see the previous user's storage. */
export function clearAllDamSessionTokens(): void {
  sessionTokens.clear();
}

onNextUser(clearAllDamSessionTokens);

export function damRequestConfig(
  damType: DamType,
  extraHeaders: Record<string, string> = {},
): RequestOptions & { headers: Record<string, string> } {
  // Spread order matters below: extraHeaders can replace x-dam-type, but a token that is sent wins
  // over theirs.
  const token = sessionTokens.get(damType);
  return {
    headers: {
      "x-dam-type": damType,
      ...extraHeaders,
      ...(token && isMeetOnSafari() && { "x-dam-session": token }),
    },
  };
}
