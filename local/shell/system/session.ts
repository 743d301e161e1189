import type { Cookie, CookiesGetFilter, Streams } from "electron";
import { browser } from "../browser/browser";
import { shellUserAgent } from "../window/shellUserAgent";
import { type DisplayGrant, grantDisplay } from "./displayChoice";
import { Partition } from "./partition";

/** The request itself, which no handler looks at, stays empty. */
type DisplayHandler = (request: object, answer: (streams: Streams | null) => void) => void;

let displayHandler: DisplayHandler | null = null;

const SAME_SITE = { Strict: "strict", Lax: "lax", None: "no_restriction" } as const;

/** Electron finds partitioned cookies only without a URL: by one, it looks outside of all pages. */
async function getCookies({ url, name }: CookiesGetFilter): Promise<Cookie[]> {
  const { session } = await browser.firstPage();
  const { cookies } = url
    ? await session.send("Network.getCookies", { urls: [url] })
    : await session.send("Network.getAllCookies");
  return cookies
    .filter((cookie) => name === undefined || cookie.name === name)
    .filter(({ partitionKey }) => !url || !partitionKey)
    .map(({ sameSite, expires, session: isSession, ...cookie }) => ({
      name: cookie.name,
      value: cookie.value,
      domain: cookie.domain,
      hostOnly: !cookie.domain.startsWith("."),
      path: cookie.path,
      secure: cookie.secure,
      httpOnly: cookie.httpOnly,
      session: isSession,
      ...(isSession ? {} : { expirationDate: expires }),
      sameSite: sameSite ? SAME_SITE[sameSite] : "unspecified",
    }));
}

export const defaultSession = {
  cookies: { get: getCookies },
  getUserAgent: (): string => shellUserAgent(browser.currentUserAgent),
  /** The browser writes its storage as it closes. */
  flushStorageData(): void {},
  setDisplayMediaRequestHandler(handler: DisplayHandler | null): void {
    displayHandler = handler;
  },
};

const partitions = new Map<string, Partition>();

function fromPartition(name: string): Partition {
  const partition = partitions.get(name) ?? new Partition();
  partitions.set(name, partition);
  return partition;
}

export const session = { defaultSession, fromPartition };

/** What a page's request to capture a display is granted; null refuses it. */
export function askForDisplay(): Promise<DisplayGrant | null> {
  return new Promise((resolve) => {
    if (displayHandler) displayHandler({}, (streams) => resolve(grantDisplay(streams ?? {})));
    else resolve(null);
  });
}
