import { createHmac } from "node:crypto";
import type { JsonTables } from "../core/jsonTables";
import { isSameSecret, newToken } from "../core/secrets";

const LIFE_MS = 15 * 60 * 1000;

interface Claims {
  /** The beginning of the paths it opens; a star stands for any run of characters. */
  scope: string;
  /** Seconds since the epoch. */
  exp: number;
  sub: string;
}

const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString("base64url");
const HEADER = encode({ alg: "HS256", typ: "JWT" });

/** Signed, short-lived permissions to read media below a path. */
export function openMediaTokens(tables: JsonTables, now: () => number = Date.now) {
  const keys = tables.table<{ secret: string }>("media-key");
  if (!keys.get("current")) keys.set("current", { secret: newToken() });
  const secret = (keys.get("current") as { secret: string }).secret;
  const sign = (text: string) => createHmac("sha256", secret).update(text).digest("base64url");

  const read = (token: string): Claims | undefined => {
    const [header, body, signature] = token.split(".");
    if (!isSameSecret(sign(`${header}.${body}`), signature)) return undefined;
    const claims = JSON.parse(Buffer.from(body ?? "", "base64url").toString()) as Claims;
    return claims.exp * 1000 > now() ? claims : undefined;
  };

  const holderOf = (token: string | undefined, path: string): string | undefined => {
    const claims = token && read(token);
    if (!claims) return undefined;
    const literals = claims.scope.split("*").map((part) => part.replace(/[\\^$.|?+()[\]{}]/g, "\\$&"));
    return new RegExp(`^${literals.join(".*")}`).test(path) ? claims.sub : undefined;
  };

  return {
    mint(scope: string, sub: string) {
      const exp = Math.floor((now() + LIFE_MS) / 1000);
      const text = `${HEADER}.${encode({ scope, exp, sub })}`;
      return { token: `${text}.${sign(text)}`, expiresAt: exp * 1000 };
    },
    /** Whom the token was given to, if it opens the path. */
    holder: holderOf,
    opens: (token: string | undefined, path: string) => holderOf(token, path) !== undefined,
  };
}

export type MediaTokens = ReturnType<typeof openMediaTokens>;
