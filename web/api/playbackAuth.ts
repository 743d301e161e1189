import { backoffMs } from "../lib/backoff";
import { IS_SAFARI_IN_IFRAME } from "../platform/platform";
import { apiErrorCode, type Failure, failureOf } from "./errors";
import type { PlaybackCookieGrant } from "./playbackCookieRequest";
import { requestPlaybackCookie } from "./playbackCookieRequest";
import { type PlaybackScope, scopeFromPath, scopeKey, withoutBucketPrefix } from "./playbackScope";
import { type PlaybackTokenEntry, PlaybackTokens } from "./playbackTokens";

const REFRESH_WINDOW_MS = 10 * 60_000;
const RECENTLY_USED_MS = 2 * 60_000;
const FIRST_WAIT_MS = 5_000;
const LONGEST_WAIT_MS = 30_000;
/** After this long without a refusal the next one starts the waits anew. */
const FORGET_WAIT_MS = 30_000;
const REFUSALS: readonly (Failure | undefined)[] = ["unauthorized", "refused", "gone", "invalid"];
/** The cookie came with a list of files, not from a mint for one scope. */
const SERVER_OWNED = "server";

export interface PlaybackCookieTarget {
  targetUrl?: string;
  force?: boolean;
  /** Sends the request also while the scope waits after a refusal. */
  oneShot?: boolean;
}

export interface PlaybackAuthOptions {
  requestCookie: (scope: PlaybackScope, priorToken: string | null) => Promise<PlaybackCookieGrant>;
  pageOrigin: string;
  /** Safari keeps cookies from a page framed by another site. */
  isCookielessFrame: boolean;
}

interface MintUnderWay {
  key: string;
  promise: Promise<void>;
}

/**
 * Keeps the page's one media cookie and its scoped tokens in order. Each mint replaces the cookie, so only
 * one runs at a time; the generation makes responses harmless that arrive after a sign-out.
 */
export function createPlaybackAuth(options: PlaybackAuthOptions) {
  const { requestCookie, pageOrigin, isCookielessFrame } = options;
  const tokens = new PlaybackTokens();
  const liveScopes = new Map<string, PlaybackScope>();
  const backOffs = new Map<string, { notBefore: number; refusals: number }>();
  let activeScope: PlaybackScope | null = null;
  let cookieOwner: string | null = null;
  let cookieExpiresAt = 0;
  let cookiePrefixes: string[] = [];
  let latestToken: string | null = null;
  let underWay: MintUnderWay | null = null;
  let generation = 0;
  let onGuestRefused: (() => void) | null = null;
  let onSessionUnknown: (() => void) | null = null;

  const parseUrl = (url: string) => (URL.canParse(url, pageOrigin) ? new URL(url, pageOrigin) : null);

  function mediaPath(url: string): string | null {
    const address = parseUrl(url);
    return address?.origin === pageOrigin ? withoutBucketPrefix(address.pathname) : null;
  }

  function scopeFromUrl(url: string): PlaybackScope | null {
    const address = parseUrl(url);
    const scope = address && scopeFromPath(address.pathname);
    return scope && (liveScopes.get(scopeKey(scope)) ?? scope);
  }

  function activate(scope: PlaybackScope): void {
    activeScope = scope;
    if (scope.kind !== "preview" && scope.kind !== "viewer") liveScopes.set(scopeKey(scope), scope);
  }

  function adoptCookie(grant: PlaybackCookieGrant): void {
    // Some responses carry the time as text.
    cookieExpiresAt = Number(grant.expiresAt) || 0;
    cookiePrefixes = grant.resourcePaths.map((path) => path.replace(/\*$/, ""));
    if (grant.token) latestToken = grant.token;
  }

  function setActivePlaybackScope(scope: PlaybackScope, cookie?: PlaybackCookieGrant): void {
    activate(scope);
    if (!cookie?.expiresAt) return;
    cookieOwner = scopeKey(scope);
    if (cookie.token) tokens.storePlaybackToken(cookie.token, scope);
    adoptCookie(cookie);
  }

  function preferredScope(entry: PlaybackTokenEntry): PlaybackScope | null {
    if (activeScope && entry.scopes.has(scopeKey(activeScope))) return activeScope;
    return [...entry.scopes.values()].at(-1) ?? null;
  }

  function scopeOfRequest({ targetUrl, force }: PlaybackCookieTarget): PlaybackScope | null {
    const named = targetUrl ? scopeFromUrl(targetUrl) : null;
    if (named) {
      if (!activeScope || scopeKey(activeScope) !== scopeKey(named)) activate(named);
      return activeScope;
    }
    const path = force && targetUrl ? mediaPath(targetUrl) : null;
    const entry = path && tokens.match(path, (candidate) => preferredScope(candidate) !== null);
    return entry ? preferredScope(entry) : activeScope;
  }

  function cookieCovers(targetUrl: string | undefined): boolean {
    if (!cookieExpiresAt || cookiePrefixes.length === 0) return false;
    if (activeScope && cookieOwner && cookieOwner !== scopeKey(activeScope)) return false;
    if (!targetUrl) return true;
    const path = withoutBucketPrefix(parseUrl(targetUrl)?.pathname ?? "");
    return cookiePrefixes.some((prefix) => path.startsWith(prefix));
  }

  const expiresSoon = () => cookieExpiresAt - Date.now() < REFRESH_WINDOW_MS;

  function backOff(key: string): void {
    for (const [other, { notBefore }] of backOffs) {
      if (Date.now() - notBefore > FORGET_WAIT_MS) backOffs.delete(other);
    }
    const refusals = (backOffs.get(key)?.refusals ?? 0) + 1;
    const waitMs = backoffMs(refusals, FIRST_WAIT_MS, LONGEST_WAIT_MS);
    backOffs.set(key, { notBefore: Date.now() + waitMs, refusals });
    if (refusals === 1)
      console.warn(`[playbackCookie] ${key} was refused; next try in ${waitMs} ms at the earliest`);
  }

  async function runMint(scope: PlaybackScope, background: boolean): Promise<void> {
    const key = scopeKey(scope);
    const begun = generation;
    try {
      const grant = await requestCookie(scope, latestToken);
      if (generation !== begun) return;
      backOffs.delete(key);
      cookieOwner = key;
      if (grant.token) tokens.storePlaybackToken(grant.token, scope);
      if (!activeScope || scopeKey(activeScope) === key) adoptCookie(grant);
    } catch (error) {
      const failure = failureOf(error);
      const current = generation === begun;
      if (current) {
        backOff(key);
        // Its token doesn't help either.
        if (REFUSALS.includes(failure)) tokens.forgetScope(key);
        if (failure === "unauthorized") onSessionUnknown?.();
      }
      if (failure === "refused" && apiErrorCode(error) === "guest_access_disabled") {
        if (current && !background) onGuestRefused?.();
      } else {
        console.error("[playbackCookie] failed to issue playback cookie:", error);
      }
    } finally {
      if (generation === begun) underWay = null;
    }
  }

  async function mintPlaybackCookie(
    scope: PlaybackScope | null,
    oneShot = false,
    background = false,
  ): Promise<void> {
    if (!scope) return;
    const key = scopeKey(scope);
    const asked = generation;
    // A caller that waited through a sign-out must not mint a token for the previous user.
    while (generation === asked) {
      if (!oneShot && Date.now() < (backOffs.get(key)?.notBefore ?? 0)) return;
      if (!underWay) {
        const mint: MintUnderWay = { key, promise: Promise.resolve() };
        underWay = mint;
        mint.promise = runMint(scope, background);
        return mint.promise;
      }
      if (underWay.key === key) return underWay.promise;
      await underWay.promise;
    }
  }

  return {
    scopeFromUrl,
    setActivePlaybackScope,

    /** Never rejects; resolves when the cookie should cover the target, or when nothing could be done. */
    async ensurePlaybackCookie(target: PlaybackCookieTarget = {}): Promise<void> {
      const scope = scopeOfRequest(target);
      if (!scope) return;
      if (target.force || expiresSoon() || !cookieCovers(target.targetUrl)) {
        await mintPlaybackCookie(scope, target.oneShot);
      }
    },

    async refreshExpiringPlaybackCookies(): Promise<void> {
      const startedAt = Date.now();
      const begun = generation;
      const done = new Set<string>();
      for (const entry of tokens.all()) {
        if (generation !== begun) return;
        const scope = preferredScope(entry);
        const key = scope && scopeKey(scope);
        if (!key || done.has(key) || (activeScope && scopeKey(activeScope) === key)) continue;
        const inUse = startedAt - entry.lastUsedAt <= RECENTLY_USED_MS;
        if (!inUse || entry.expiresAtMs - startedAt >= REFRESH_WINDOW_MS) continue;
        done.add(key);
        await mintPlaybackCookie(scope, false, true);
      }
      // Each of these mints has replaced the cookie of what the page is playing.
      if (activeScope && cookieExpiresAt && (expiresSoon() || done.size > 0)) {
        await mintPlaybackCookie(activeScope);
      }
    },

    playbackAuthHeaders(url: string): Record<string, string> {
      const path = url.includes("/api/") ? null : mediaPath(url);
      if (path === null) return {};
      const token = tokens.use(path) ?? (isCookielessFrame ? latestToken : null);
      return token ? { Authorization: `Bearer ${token}` } : {};
    },

    /** True for media that is to be loaded by script with `playbackAuthHeaders`. */
    hasPlaybackTokenFor(url: string): boolean {
      const path = mediaPath(url);
      return path !== null && tokens.coversByHeader(path);
    },

    resetPlaybackAuth(): void {
      generation += 1;
      cookieExpiresAt = 0;
      cookiePrefixes = [];
      activeScope = null;
      liveScopes.clear();
      underWay = null;
      latestToken = null;
      tokens.clear();
      cookieOwner = null;
      backOffs.clear();
    },

    /** For a try that the user asked for. */
    clearPlaybackCookieBackoff(url?: string): void {
      const scope = url ? scopeFromUrl(url) : null;
      if (scope) backOffs.delete(scopeKey(scope));
      else backOffs.clear();
    },

    setGuestAccessRefusedHandler(handler: (() => void) | null): void {
      onGuestRefused = handler;
    },

    /** The service doesn't know who asks for a cookie. */
    setSessionUnknownHandler(handler: (() => void) | null): void {
      onSessionUnknown = handler;
    },

    recordListPlaybackToken(token: string, listedIn: number = generation): void {
      if (listedIn !== generation) return;
      tokens.storePlaybackToken(token);
      cookieOwner = SERVER_OWNED;
      latestToken ??= token;
      // The list's files have this token. A presentation still needs its cookie, which the response has replaced.
      if (activeScope?.kind === "viewer" && cookieExpiresAt)
        void mintPlaybackCookie(activeScope, false, true);
    },

    /** A list of files has replaced the cookie. */
    markCookieSetByService(): void {
      cookieOwner = SERVER_OWNED;
    },

    playbackAuthGeneration: () => generation,
    latestPlaybackToken: () => latestToken,
  };
}

const isPage = typeof window !== "undefined";

const playbackCookieState = createPlaybackAuth({
  requestCookie: requestPlaybackCookie,
  pageOrigin: isPage ? window.location.origin : "http://localhost",
  isCookielessFrame: IS_SAFARI_IN_IFRAME,
});

export const {
  scopeFromUrl,
  setActivePlaybackScope,
  ensurePlaybackCookie,
  refreshExpiringPlaybackCookies,
  playbackAuthHeaders,
  hasPlaybackTokenFor,
  resetPlaybackAuth,
  clearPlaybackCookieBackoff,
  setGuestAccessRefusedHandler,
  setSessionUnknownHandler,
  recordListPlaybackToken,
  markCookieSetByService,
  playbackAuthGeneration,
  latestPlaybackToken,
} = playbackCookieState;
