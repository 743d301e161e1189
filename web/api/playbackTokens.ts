import { type PlaybackScope, scopeKey } from "./playbackScope";

const MAX_TOKENS = 16;
/** A request that begins now must not arrive after the token's end. */
const MIN_LIFE_LEFT_MS = 30_000;

export interface PlaybackTokenEntry {
  token: string;
  pattern: RegExp;
  specificity: number;
  expiresAtMs: number;
  /** Whose mints returned this token, the latest last. */
  scopes: Map<string, PlaybackScope>;
  sub?: string;
  lastUsedAt: number;
}

interface TokenClaims {
  scope: string;
  expiresAtMs: number;
  sub?: string;
}

function readClaims(token: string): TokenClaims | null {
  try {
    const body = (token.split(".")[1] ?? "").replace(/-/g, "+").replace(/_/g, "/");
    const bytes = Uint8Array.from(atob(body.padEnd(Math.ceil(body.length / 4) * 4, "=")), (character) =>
      character.charCodeAt(0),
    );
    const claims: unknown = JSON.parse(new TextDecoder().decode(bytes));
    if (typeof claims !== "object" || claims === null) return null;
    const { scope, exp, iat, sub } = claims as Record<string, unknown>;
    if (typeof scope !== "string" || typeof exp !== "number") return null;
    // Counted from its receipt where it says how long it lives: this computer's clock may be ahead by more than that.
    const expiresAtMs = typeof iat === "number" ? Date.now() + (exp - iat) * 1000 : exp * 1000;
    return { scope, expiresAtMs, ...(typeof sub === "string" && { sub }) };
  } catch {
    return null;
  }
}

/** Matches the beginning of a media path; a star stands for any run of characters. */
function tokenPattern(scope: string): RegExp {
  // The service writes the live playlists' folder with a leading star, which would also cover the DRM folder.
  const text = scope.startsWith("/mediamtx/") ? scope.replace("*hls/", "hls/") : scope;
  const literals = text.split("*").map((part) => part.replace(/[\\^$.|?+()[\]{}]/g, "\\$&"));
  return new RegExp(`^${literals.join(".*")}`);
}

function isOwnThumbnail(path: string, sub: string | undefined): boolean {
  const parts = path.split("/");
  if (!sub || parts.length < 6 || parts[1] !== "dam") return false;
  const owner = parts[3] === sub ? 3 : parts.length >= 7 && parts[4] === sub ? 4 : -1;
  return owner > 0 && parts.slice(owner + 1).some((part) => part === "thumbnails" || part === "sprites");
}

/** The short-lived media tokens that the page holds, one for each distinct range of paths. */
export class PlaybackTokens {
  private readonly entries = new Map<string, PlaybackTokenEntry>();

  all(): PlaybackTokenEntry[] {
    return [...this.entries.values()];
  }

  clear(): void {
    this.entries.clear();
  }

  storePlaybackToken(token: string, scope?: PlaybackScope): void {
    const claims = readClaims(token);
    if (!claims) return;
    const existing = this.entries.get(claims.scope);
    const scopes = new Map(existing?.scopes);
    if (scope) {
      scopes.delete(scopeKey(scope));
      scopes.set(scopeKey(scope), scope);
    }
    const { expiresAtMs } = claims;
    if (existing && existing.expiresAtMs > expiresAtMs) {
      existing.scopes = scopes;
      return;
    }
    this.entries.set(claims.scope, {
      token,
      pattern: tokenPattern(claims.scope),
      specificity: claims.scope.length,
      expiresAtMs,
      scopes,
      sub: claims.sub,
      lastUsedAt: existing?.lastUsedAt ?? Date.now(),
    });
    this.discardSurplus();
  }

  private discardSurplus(): void {
    for (const [scope, entry] of this.entries) {
      if (entry.expiresAtMs <= Date.now()) this.entries.delete(scope);
    }
    while (this.entries.size > MAX_TOKENS) {
      const [stalest] = [...this.entries].reduce((oldest, candidate) =>
        candidate[1].lastUsedAt < oldest[1].lastUsedAt ? candidate : oldest,
      );
      this.entries.delete(stalest);
    }
  }

  /** The narrowest token that covers the path, whatever life it has left. */
  match(
    path: string,
    accept: (entry: PlaybackTokenEntry) => boolean = () => true,
  ): PlaybackTokenEntry | null {
    let best: PlaybackTokenEntry | null = null;
    for (const entry of this.entries.values()) {
      if (!accept(entry) || !entry.pattern.test(path)) continue;
      if (!best || entry.specificity > best.specificity) best = entry;
    }
    return best;
  }

  bestPlaybackToken(path: string): PlaybackTokenEntry | null {
    return this.match(path, (entry) => entry.expiresAtMs - Date.now() >= MIN_LIFE_LEFT_MS);
  }

  use(path: string): string | null {
    const entry = this.bestPlaybackToken(path);
    if (!entry) return null;
    entry.lastUsedAt = Date.now();
    return entry.token;
  }

  /** Thumbnails under the token's own subject load without a bearer header. */
  coversByHeader(path: string): boolean {
    const entry = this.bestPlaybackToken(path);
    return entry !== null && !isOwnThumbnail(path, entry.sub);
  }

  forgetScope(key: string): void {
    for (const entry of this.entries.values()) entry.scopes.delete(key);
  }
}
