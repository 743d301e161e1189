import { createServer, type IncomingHttpHeaders, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test } from "vitest";
import { ServiceClient } from "./serviceClient";

let server: Server;
let origin: string;
let seen: { url?: string; headers: IncomingHttpHeaders };
let cookie: string | undefined;

beforeAll(async () => {
  server = createServer((request, response) => {
    seen = { url: request.url, headers: request.headers };
    response.statusCode = request.headers.cookie ? 200 : 401;
    response.end(JSON.stringify(request.headers.cookie ? { token: "t" } : { code: "UNAUTHORIZED" }));
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => server.close());

const client = (): ServiceClient =>
  new ServiceClient({
    headers: { "x-tessavon-client": "desktop" },
    signInCookie: async () => cookie,
    fetch,
    log: { info: () => {}, warn: () => {}, error: () => {} },
  });

test("asks the start URL's origin with the page's sign-in", async () => {
  const api = client();
  expect(api.refreshBaseUrl(`${origin}/desktop?x=1`)).toBe(`${origin}/api/v1`);
  cookie = "jwt-tessavon=abc";
  expect(await api.get("/auth/janus", { headers: { Cookie: "other=1" } })).toEqual({
    status: 200,
    data: { token: "t" },
  });
  expect(seen).toMatchObject({
    url: "/api/v1/auth/janus",
    headers: { cookie: "jwt-tessavon=abc", "x-tessavon-client": "desktop" },
  });
});

test("a refusal carries its status and body", async () => {
  const api = client();
  api.refreshBaseUrl(origin);
  cookie = undefined;
  await expect(api.get("/auth/janus")).rejects.toMatchObject({ status: 401, data: { code: "UNAUTHORIZED" } });
  expect(seen.headers).not.toHaveProperty("cookie");
});

test("a URL that cannot be read leaves the earlier one in force", async () => {
  const api = client();
  await expect(api.get("/auth/janus")).rejects.toThrow("start URL is unknown");
  api.refreshBaseUrl(origin);
  expect([api.refreshBaseUrl("nonsense"), api.refreshBaseUrl(undefined)]).toEqual([
    `${origin}/api/v1`,
    `${origin}/api/v1`,
  ]);
});
