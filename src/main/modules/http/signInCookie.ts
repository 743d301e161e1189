import type { Cookie } from "electron";

const SIGN_IN_COOKIE = "jwt-tessavon";
/** The only hosts to which browsers send secure cookies without encryption. */
const LOOPBACK_HOST = /^(.+\.)?localhost$|^127(\.\d+){3}$|^\[::1\]$/;

type FindCookies = (filter: { name: string }) => Promise<Cookie[]>;

/**
 * The "Cookie" header with the page's sign-in, which its own scripts can't read; undefined when nobody is signed in.
 * Electron leaves partitioned cookies out when it is asked for those of a URL, so the rules of a URL are applied here.
 */
export async function signInCookie(origin: string, find: FindCookies): Promise<string | undefined> {
  const { protocol, hostname } = new URL(origin);
  const isSafe = protocol === "https:" || LOOPBACK_HOST.test(hostname);
  const isSent = ({ domain = "", hostOnly, secure }: Cookie) => {
    const host = domain.replace(/^\./, "");
    return (hostname === host || (!hostOnly && hostname.endsWith(`.${host}`))) && (isSafe || !secure);
  };
  const cookies = (await find({ name: SIGN_IN_COOKIE })).filter((cookie) => cookie.value && isSent(cookie));
  // Like the page: beside a partitioned one there may be another from before the service set it so.
  return cookies.map(({ name, value }) => `${name}=${value}`).join("; ") || undefined;
}
