import type { Cookie } from "electron";
import { expect, test } from "vitest";
import { signInCookie } from "./signInCookie";

const HOST = { domain: "app.example.com", hostOnly: true, secure: true };
const SITE = { domain: ".example.com", hostOnly: false, secure: true };

test.each<[rule: string, origin: string, cookie: Partial<Cookie>, isSent: boolean]>([
  ["its own host", "https://app.example.com", HOST, true],
  ["no subdomain of a host's cookie", "https://x.app.example.com", HOST, false],
  ["the hosts of a site's cookie", "https://app.example.com", SITE, true],
  ["no host that only ends alike", "https://app.notexample.com", SITE, false],
  ["no network that could read it", "http://app.example.com", HOST, false],
  ["this machine", "http://localhost:4400", { ...HOST, domain: "localhost" }, true],
])("the sign-in goes to %s", async (_rule, origin, cookie, isSent) => {
  const found = { name: "jwt-tessavon", value: "abc", sameSite: "no_restriction", ...cookie } as const;
  expect(await signInCookie(origin, async () => [found])).toBe(isSent ? "jwt-tessavon=abc" : undefined);
});
