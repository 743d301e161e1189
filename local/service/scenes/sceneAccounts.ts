import { randomInt } from "node:crypto";
import type { MirisOAuthPoll } from "../../../web/api/mirisApi";
import type { JsonTables } from "../core/jsonTables";

const CODE_LIFE_MS = 10 * 60_000;
/** None that can be mistaken for another. */
const CODE_LETTERS = "BCDFGHJKLMNPQRSTVWXZ";

interface Authorization {
  userId: string;
  code: string;
  expiresAt: number;
  decision?: "allow" | "deny";
}

const newCode = () =>
  Array.from({ length: 8 }, () => CODE_LETTERS[randomInt(CODE_LETTERS.length)])
    .join("")
    .replace(/^.{4}/, "$&-");

/** Who has connected a scene account, and the codes that are on their way to one. */
export function openSceneAccounts(tables: JsonTables, now: () => number = Date.now) {
  const connected = tables.table<{ connectedAt: number }>("scene-accounts");
  /** One for each user: a new code replaces the former. */
  const pending = new Map<string, Authorization>();
  const byCode = (code: string) => {
    const letters = code.toUpperCase().replace(/[^A-Z]/g, "");
    const found = [...pending.values()].find((one) => one.code.replace("-", "") === letters);
    return found && !found.decision && found.expiresAt > now() ? found : undefined;
  };

  const connect = (userId: string) => connected.set(userId, { connectedAt: now() });

  return {
    connect,
    isConnected: (userId: string) => connected.get(userId) !== undefined,
    disconnect: (userId: string) => connected.delete(userId),

    start(userId: string): string {
      const code = newCode();
      pending.set(userId, { userId, code, expiresAt: now() + CODE_LIFE_MS });
      return code;
    },
    /** Whose account a code connects; undefined once it was used or has expired. */
    userOf: (code: string) => byCode(code)?.userId,
    decide(code: string, decision: "allow" | "deny") {
      const authorization = byCode(code);
      if (authorization) authorization.decision = decision;
      return authorization !== undefined;
    },

    poll(userId: string): MirisOAuthPoll["status"] {
      const authorization = pending.get(userId);
      if (!authorization || authorization.expiresAt <= now()) return "expired";
      if (!authorization.decision) return "pending";
      pending.delete(userId);
      if (authorization.decision === "deny") return "denied";
      connect(userId);
      return "connected";
    },
  };
}
