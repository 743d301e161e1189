import type { JsonTables } from "../core/jsonTables";
import { fingerprint, newToken } from "../core/secrets";
import type { People, Person } from "./people";

export const SESSION_COOKIE = "jwt-tessavon";
export const GUEST_COOKIE = "guest-tessavon";

const SESSION_LIFE_MS = 30 * 24 * 60 * 60 * 1000;
const CODE_LIFE_MS = 5 * 60 * 1000;
/** Requests that were on their way with the former bearer when it was replaced still count. */
const REPLACED_BEARER_LIFE_MS = 30_000;

export interface Guest {
  id: string;
  name: string;
  email: string;
}

interface SessionRecord {
  id: string;
  userId?: string;
  guest?: Guest;
  expiresAt: number;
}

export type Caller =
  | { kind: "user"; id: string; name: string; email: string; person: Person; sessionId: string }
  | { kind: "guest"; id: string; name: string; email: string; sessionId: string };

export interface Credentials {
  bearer?: string;
  sessionCookie?: string;
  guestCookie?: string;
}

export function openSessions(tables: JsonTables, people: People, now: () => number = Date.now) {
  /** Keyed by the token's fingerprint; several tokens can belong to one session. */
  const sessions = tables.table<SessionRecord>("sessions");
  const codes = tables.table<{ userId: string; expiresAt: number }>("sign-in-codes");
  const toRotate = new Set<string>();

  const start = (session: Omit<SessionRecord, "id" | "expiresAt">, id = newToken()): string => {
    const token = newToken();
    sessions.set(fingerprint(token), { id, ...session, expiresAt: now() + SESSION_LIFE_MS });
    return token;
  };

  const lookUp = (token: string | undefined): Caller | undefined => {
    if (!token) return undefined;
    const key = fingerprint(token);
    const session = sessions.get(key);
    if (!session) return undefined;
    if (session.expiresAt <= now()) {
      sessions.delete(key);
      return undefined;
    }
    if (session.guest) return { kind: "guest", ...session.guest, sessionId: session.id };
    const person = session.userId ? people.get(session.userId) : undefined;
    if (!person) return undefined;
    const { id, name, email } = person;
    return { kind: "user", id, name, email, person, sessionId: session.id };
  };

  const end = (sessionId: string) => {
    for (const [key, session] of sessions.entries()) if (session.id === sessionId) sessions.delete(key);
  };

  return {
    /** A new sign-in of the same person in the same browser joins their session, and ends with it. */
    startForUser(userId: string, formerToken?: string): string {
      const former = lookUp(formerToken);
      return start({ userId }, former?.id === userId ? former.sessionId : undefined);
    },
    startForGuest: (guest: Guest) => start({ guest }),

    /** A person's sign-in counts before a guest's, whichever way either arrives. */
    callerOf({ bearer, sessionCookie, guestCookie }: Credentials): Caller | undefined {
      const callers = [lookUp(bearer), lookUp(sessionCookie), lookUp(guestCookie)];
      return callers.find((caller) => caller?.kind === "user") ?? callers.find(Boolean);
    },
    lookUp,

    /** Ends the session behind a token, with every token that belongs to it. */
    endByToken(token: string | undefined): string | undefined {
      const caller = lookUp(token);
      if (caller) end(caller.sessionId);
      return caller?.sessionId;
    },
    endAllOf(id: string) {
      for (const [key, session] of sessions.entries()) {
        if (session.userId === id || session.guest?.id === id) sessions.delete(key);
      }
    },

    /** The next response to each bearer of this person or guest hands out a new one. */
    rotateBearerOf: (id: string) => void toRotate.add(id),
    rotated(bearer: string | undefined): string | undefined {
      const caller = lookUp(bearer);
      if (!bearer || !caller || !toRotate.delete(caller.id)) return undefined;
      const key = fingerprint(bearer);
      const session = sessions.get(key);
      if (!session) return undefined;
      sessions.set(key, { ...session, expiresAt: now() + REPLACED_BEARER_LIFE_MS });
      return start({ userId: session.userId, guest: session.guest }, session.id);
    },

    newCode(userId: string): string {
      const code = newToken();
      for (const [key, record] of codes.entries()) if (record.expiresAt <= now()) codes.delete(key);
      codes.set(fingerprint(code), { userId, expiresAt: now() + CODE_LIFE_MS });
      return code;
    },
    /** Good once. */
    redeemCode(code: string): Person | undefined {
      const key = fingerprint(code);
      const record = codes.get(key);
      codes.delete(key);
      return record && record.expiresAt > now() ? people.get(record.userId) : undefined;
    },
  };
}

export type Sessions = ReturnType<typeof openSessions>;
