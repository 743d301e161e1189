import { notifyAll } from "../core/listeners";
import { newToken } from "../core/secrets";

const LIFE_MS = 5 * 60 * 1000;

/** Values behind tokens that expire, and that are good once. */
function oneTimeTokens<Value>(now: () => number) {
  const held = new Map<string, { value: Value; expiresAt: number }>();
  return {
    issue(value: Value): string {
      for (const [token, { expiresAt }] of held) if (expiresAt <= now()) held.delete(token);
      const token = newToken();
      held.set(token, { value, expiresAt: now() + LIFE_MS });
      return token;
    },
    redeem(token: string): Value | undefined {
      const entry = held.get(token);
      held.delete(token);
      return entry && entry.expiresAt > now() ? entry.value : undefined;
    },
  };
}

/** What Zoom and Teams vouch for: the host pages issue it, the sign-in routes redeem it. */
export function openClientGrants(now: () => number = Date.now) {
  const participantsByContext = new Map<string, string>();
  const browserSessions = oneTimeTokens<{ participantId: string; challenge: string }>(now);
  const signedInBrowser = new Map<string, string>();
  const listeners = new Set<(participantId: string) => void>();

  return {
    zoomCodes: oneTimeTokens<{ email: string; codeChallenge: string; isScopeMissing: boolean }>(now),
    teamsTokens: oneTimeTokens<{ email: string }>(now),

    /** Zoom gives the app a new context whenever it loads it. */
    newZoomContext(participantId: string): string {
      const context = newToken();
      participantsByContext.set(context, participantId);
      return context;
    },
    beginBrowserSignIn(context: string): { state: string; challenge: string } | undefined {
      const participantId = participantsByContext.get(context);
      if (!participantId) return undefined;
      const challenge = newToken();
      return { state: browserSessions.issue({ participantId, challenge }), challenge };
    },
    /** Returns false for a sign-in that no Zoom client has begun. */
    finishBrowserSignIn(
      { state = "", challenge }: { state?: string; challenge?: string },
      userId: string,
    ): boolean {
      const session = browserSessions.redeem(state);
      if (!session || session.challenge !== challenge) return false;
      signedInBrowser.set(session.participantId, userId);
      notifyAll(listeners, session.participantId);
      return true;
    },
    onBrowserSignIn: (listener: (participantId: string) => void) => void listeners.add(listener),
    pendingUserId: (context: string) => signedInBrowser.get(participantsByContext.get(context) ?? ""),
    forgetPending: (context: string) => void signedInBrowser.delete(participantsByContext.get(context) ?? ""),
  };
}

export type ClientGrants = ReturnType<typeof openClientGrants>;
