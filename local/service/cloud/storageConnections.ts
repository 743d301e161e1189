import type { DamType } from "../../../web/stores/vocabulary";
import type { JsonTables } from "../core/jsonTables";
import { Refusal } from "../core/refusal";
import { fingerprint, newToken } from "../core/secrets";
import type { Person } from "../people/people";

const TICKET_LIFE_MS = 2 * 60 * 1000;
const SESSION_LIFE_MS = 5 * 60 * 1000;
const PROVIDER_TOKEN_LIFE_MS = 60 * 60 * 1000;

export interface StorageConnection {
  userId: string;
  damType: DamType;
  email: string;
  account_id: string;
  /** When the provider's token ends; refreshing gives a new one. */
  expiresAt: number;
  /** The provider gives no new token: only connecting again helps. */
  isRevoked?: boolean;
}

/** An application key that a provider gave out on its own page. */
interface Credentials {
  damType: DamType;
  secretFingerprint: string;
}

interface OneTime {
  userId: string;
  damType?: DamType;
  expiresAt: number;
}

/** Who has connected which cloud storage, and the hand-offs on the way there. */
export function openStorageConnections(tables: JsonTables, now: () => number = Date.now) {
  const connections = tables.table<StorageConnection>("storage-connections");
  const credentials = tables.table<Credentials>("storage-credentials");
  const tickets = new Map<string, OneTime>();
  const sessions = new Map<string, OneTime>();
  /** By user: connections made in the browser, until Zoom's embedded page asks for them. */
  const awaited = new Map<string, string>();
  const keyOf = (userId: string, damType: string) => `${userId} ${damType}`;

  const issue = (store: Map<string, OneTime>, entry: OneTime) => {
    const token = newToken();
    store.set(fingerprint(token), entry);
    return token;
  };
  const redeem = (store: Map<string, OneTime>, token: string) => {
    const key = fingerprint(token);
    const entry = store.get(key);
    store.delete(key);
    return entry && entry.expiresAt > now() ? entry : undefined;
  };
  const connected = (userId: string, damType: string) => {
    const connection = connections.get(keyOf(userId, damType));
    if (!connection) throw new Refusal(401, "dam_not_connected", "This storage service isn't connected.");
    return connection;
  };

  const storage = {
    newTicket: (userId: string) => issue(tickets, { userId, expiresAt: now() + TICKET_LIFE_MS }),
    /** Whom the ticket stands for; good once. */
    redeemTicket: (ticket: string) => redeem(tickets, ticket)?.userId,
    expireTickets: () => tickets.clear(),

    /** What the browser carries home after the provider said yes. */
    newSession: (userId: string, damType: DamType) =>
      issue(sessions, { userId, damType, expiresAt: now() + SESSION_LIFE_MS }),

    exchange(sessionId: string, person: Person): StorageConnection {
      const session = redeem(sessions, sessionId);
      if (!session?.damType) {
        throw new Refusal(401, "dam_session_invalid", "This connection was used already or has expired.");
      }
      if (session.userId !== person.id) {
        throw new Refusal(403, "dam_session_mismatch", "This connection belongs to another account.");
      }
      const connection = {
        userId: person.id,
        damType: session.damType,
        email: person.email,
        account_id: `account_${fingerprint(person.id).slice(0, 12)}`,
        expiresAt: now() + PROVIDER_TOKEN_LIFE_MS,
      };
      connections.set(keyOf(person.id, session.damType), connection);
      return connection;
    },

    /** The connection that a request to the provider uses. */
    use(userId: string, damType: string): StorageConnection {
      const connection = connected(userId, damType);
      if (connection.expiresAt > now()) return connection;
      throw new Refusal(401, "dam_token_expired", "The session with this storage service has expired.");
    },
    statusOf(userId: string, damType: string) {
      const connection = connections.get(keyOf(userId, damType));
      return {
        authenticated: connection !== undefined,
        needsRefresh: connection !== undefined && connection.expiresAt <= now(),
        expiresAt: connection?.expiresAt ?? null,
      };
    },
    refresh(userId: string, damType: string): StorageConnection {
      const former = connected(userId, damType);
      if (former.isRevoked) {
        throw new Refusal(401, "dam_token_revoked", "The storage service asks you to connect again.");
      }
      const connection = { ...former, expiresAt: now() + PROVIDER_TOKEN_LIFE_MS };
      connections.set(keyOf(userId, damType), connection);
      return connection;
    },
    /** Lets the provider's token end after `lifeMs`, and with `isRevoked` for good. */
    endToken(userId: string, damType: string, { lifeMs = 0, isRevoked = false } = {}) {
      const connection = connected(userId, damType);
      connections.set(keyOf(userId, damType), { ...connection, expiresAt: now() + lifeMs, isRevoked });
    },

    /** A new application key. The secret is shown once and not kept. */
    newCredentials(damType: DamType, name: string): { id: string; secret: string } {
      const secret = newToken();
      credentials.set(name, { damType, secretFingerprint: fingerprint(secret) });
      return { id: name, secret };
    },
    accepts(damType: DamType, id: string, secret: string): boolean {
      const known = credentials.get(id);
      return known?.damType === damType && known.secretFingerprint === fingerprint(secret);
    },

    /** No message reaches Zoom's embedded page from the browser, so the service keeps the new session for it. */
    keepForZoom(userId: string, damType: DamType): void {
      awaited.set(userId, storage.newSession(userId, damType));
    },
    isAwaitedInZoom: (userId: string) => awaited.has(userId),
    finishInZoom(person: Person): void {
      const session = awaited.get(person.id);
      awaited.delete(person.id);
      if (session) storage.exchange(session, person);
    },

    disconnect: (userId: string, damType: string) => connections.delete(keyOf(userId, damType)),
  };
  return storage;
}

export type StorageConnections = ReturnType<typeof openStorageConnections>;
