/** From the window that returns from a storage provider to the one that opened it. */
export interface DamAuthSuccessMessage {
  type: "DAM_AUTH_SUCCESS";
  /** Can be exchanged once. */
  damSession: string;
  damType: string;
}

export function postDamAuthSuccess(query: URLSearchParams): boolean {
  const damSession = query.get("damSession");
  const damType = query.get("damType");
  if (!damSession || !damType) return false;
  const message: DamAuthSuccessMessage = { type: "DAM_AUTH_SUCCESS", damSession, damType };
  (window.opener as Window | null)?.postMessage(message, window.location.origin);
  return true;
}
