import { createServer, type IncomingHttpHeaders, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test } from "vitest";
import { fetchJanusToken } from "./fetchJanusToken";

let server: Server;
let origin: string;
let seen: { url?: string; headers: IncomingHttpHeaders };
let answer: string;

beforeAll(async () => {
  server = createServer((request, response) => {
    seen = { url: request.url, headers: request.headers };
    response.statusCode = request.headers.cookie ? 200 : 401;
    response.end(answer);
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => server.close());

const fetchWith = (cookie: string | undefined) =>
  fetchJanusToken({ origin, appVersion: "1.2.3", signInCookie: async () => cookie, fetch });

test("asks the service with the page's sign-in", async () => {
  answer = JSON.stringify({ token: "t" });
  expect(await fetchWith("jwt-tessavon=abc")).toBe("t");
  expect(seen).toMatchObject({
    url: "/api/v1/auth/janus",
    headers: {
      cookie: "jwt-tessavon=abc",
      "x-tessavon-client": "desktop",
      "x-tessavon-desktop-version": "1.2.3",
    },
  });
});

test("a refusal carries its status", async () => {
  answer = JSON.stringify({ code: "UNAUTHORIZED" });
  await expect(fetchWith(undefined)).rejects.toThrow("status code 401");
  expect(seen.headers).not.toHaveProperty("cookie");
});

test.each(["<html>", "null", '{"token":""}'])("%s is no token", async (body) => {
  answer = body;
  await expect(fetchWith("jwt-tessavon=abc")).rejects.toThrow("Invalid token response");
});
