/*
 * Sends real HTTP requests to a bucket through presigned URLs and checks its statuses, its CORS
 * headers and what is left on disk. Each test gets a fresh temporary root, a bucket on it and a
 * URL signed for one file, so changed settings and injected faults end with their test.
 */
import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type Bucket, startBucket } from "./startBucket";

const APP = "http://localhost:1";
let root: string;
let bucket: Bucket;
let url: string;
const file = () => join(root, "asset", "a b.m4s");
const put = (to: string, init: RequestInit = {}) =>
  fetch(to, {
    method: "PUT",
    body: "content",
    ...init,
    headers: { origin: APP, "content-type": "video/mp4", ...init.headers },
  });

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), "bucket-"));
  bucket = await startBucket({ root, secret: "secret", allowsPage: (origin) => origin === APP });
  // Signing also creates the "asset" folder, which the directory checks below rely on. The limit
  // lets 900,000 bytes pass and refuses 1,000,001.
  url = await bucket.presign(file(), { contentType: "video/mp4", maxBytes: 1_000_000 });
});
afterEach(async () => {
  await bucket.stop();
  await rm(root, { recursive: true });
});

it.each<[string, number, () => Promise<Response>]>([
  ["another object", 403, () => put(url.replace("a%20b", "c"))],
  ["a later expiry", 403, () => put(url.replace("Expires=", "Expires=1"))],
  ["a dropped size limit", 403, () => put(url.replace(/&MaxBytes=\d+/, ""))],
  ["another content type", 403, () => put(url, { headers: { "content-type": "text/html" } })],
  ["a read", 403, () => put(url, { method: "GET", body: null })],
  ["a bearer", 400, () => put(url, { headers: { authorization: "Bearer x" } })],
  ["a cookie", 400, () => put(url, { headers: { cookie: "a=b" } })],
  ["too many bytes", 413, () => put(url, { body: new Uint8Array(1_000_001) })],
  [
    "a body of unknown length",
    411,
    () => put(url, { body: new Blob(["x"]).stream(), duplex: "half" } as never),
  ],
  [
    "an expired URL",
    403,
    async () => {
      // `presign` reads this at each call, so the expiry equals the moment of signing, and
      // `expiresAtMs <= Date.now()` already holds when the PUT arrives.
      bucket.settings.urlLifeMs = 0;
      return put(await bucket.presign(file(), { contentType: "video/mp4" }));
    },
  ],
])("refuses %s with %i, readable for the page", async (_case, status, request) => {
  const response = await request();
  expect([response.status, response.headers.get("access-control-allow-origin")]).toEqual([status, APP]);
  expect(await readdir(join(root, "asset"))).toEqual([]);
});

it("allows only the application's origin, without credentials", async () => {
  const preflight = (origin: string) => fetch(url, { method: "OPTIONS", headers: { origin } });
  const { headers } = await preflight(APP);
  expect(headers.get("access-control-allow-methods")).toBe("PUT");
  expect(headers.has("access-control-allow-credentials")).toBe(false);
  expect((await preflight("http://localhost:2")).headers.has("access-control-allow-origin")).toBe(false);
});

it("keeps the former object when a PUT breaks off, and takes none once its folder is deleted", async () => {
  expect((await put(url)).status).toBe(200);
  // Applies once: the 900,000-byte body is cut at 450,000, and the PUT after the deletion meets no
  // fault.
  bucket.faults.add({ key: "m4s$", action: "cut" });
  await expect(put(url, { body: new Uint8Array(900_000) })).rejects.toThrow();
  expect(await readFile(file(), "utf8")).toBe("content");
  // The client can see the reset before the server has removed its temporary file, hence the
  // polling.
  await vi.waitFor(async () => expect(await readdir(join(root, "incoming"))).toEqual([]));

  await rm(join(root, "asset"), { recursive: true });
  // The signature still holds, but the final rename has no folder to move the file into.
  expect((await put(url)).status).toBe(404);
  expect(await readdir(root)).toEqual(["incoming"]);
});
