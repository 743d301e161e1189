/*
 * Runs sendRequest against a real local server, so that fetch, headers, timeouts and aborts take
 * part. The server picks its behaviour by path and records what it received in heard, which the
 * first test reads. Both helpers, send and failureOf, turn a case into one line.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test } from "vitest";
import { ApiError } from "./errors";
import { type ApiRequest, pathWithParams, sendRequest } from "./http";

/** All called HTML. */
const PAGES: Record<string, string> = {
  "/empty": "",
  "/plain": "OK",
  "/bare": "true",
  "/hotel": "<html>Sign in</html>",
};
const heard: { url?: string; type?: string; body: string }[] = [];
const server = createServer((request, response) => {
  let body = "";
  request.on("data", (part) => (body += part));
  request.on("end", () => {
    heard.push({ url: request.url, type: request.headers["content-type"], body });
    // Leaves the request open, so only the client's timeout or abort can end it.
    if (request.url === "/silent") return;
    if (request.url === "/refused") response.statusCode = 409;
    response.setHeader("X-Session-Token", "next");
    // The page for /empty is an empty string, hence the checks for undefined: a test for truth
    // would send the JSON instead.
    const page = PAGES[request.url ?? ""];
    if (page !== undefined) response.setHeader("Content-Type", "text/html");
    response.end(page ?? '{"code":"taken"}');
  });
});
let baseUrl = "";
beforeAll(async () => {
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  // close() waits for open connections, so they are dropped first.
  server.closeAllConnections();
  server.close();
});

const send = (path: string, options: Partial<ApiRequest> = {}) =>
  sendRequest(baseUrl, { method: "POST", path, headers: {}, timeout: 10_000, ...options });
/**
 * Resolves to the error itself, so that a test can look at its fields.
 */
const failureOf = (sending: Promise<unknown>) =>
  sending.then(
    () => "sent",
    (error: unknown) => error,
  );

test("a body goes out as JSON, a form as a form, and nothing without a type", async () => {
  const form = new FormData();
  form.append("file", "x");
  // Sent one after the other, so heard keeps the order that the next line relies on.
  for (const data of [{ a: null }, undefined, form]) await send("/", { data });
  const [json, none, multipart] = heard.splice(0);
  expect(json).toMatchObject({ type: "application/json", body: '{"a":null}' });
  expect(none).toMatchObject({ type: undefined, body: "" });
  // fetch adds a boundary of its own to the type, so only the start is fixed.
  expect(multipart?.type).toContain("multipart/form-data");
});

test("passes on what the service says about a refusal, and accepts an empty response", async () => {
  expect(await send("/empty")).toMatchObject({
    status: 200,
    data: "",
    headers: { "x-session-token": "next" },
  });
  // These are labelled HTML but don't start with "<", so they pass: "OK" stays text, and "true" is
  // parsed to a boolean.
  expect(await send("/plain")).toMatchObject({ data: "OK" });
  expect(await send("/bare")).toMatchObject({ data: true });
  // With a responseType, the HTML label alone is enough to reject the page, as a blob's content
  // isn't looked at.
  for (const responseType of [undefined, "blob"] as const) {
    expect(await failureOf(send("/hotel", { responseType })), "a proxy's page").toBeInstanceOf(ApiError);
  }
  const refusal = await failureOf(send("/refused"));
  expect(refusal).toBeInstanceOf(ApiError);
  expect(refusal).toMatchObject({ response: { status: 409, data: { code: "taken" } } });
});

test("rejects without a response when the service is silent or away, and with the reason when aborted", async () => {
  expect(await failureOf(send("/silent", { timeout: 30 }))).toMatchObject({
    message: "timeout of 30ms exceeded",
  });
  expect(
    await failureOf(sendRequest("http://127.0.0.1:1", { ...({} as ApiRequest), path: "/", timeout: 10_000 })),
  ).toMatchObject({
    message: "Network Error",
    response: undefined,
  });
  const abort = new AbortController();
  const sending = failureOf(send("/silent", { signal: abort.signal }));
  // The signal's reason must come back as it is, not wrapped in an ApiError.
  abort.abort(new Error("left"));
  expect(await sending).toEqual(new Error("left"));
});

test.each<[params: object, path: string]>([
  [{ search: "", limit: 0, after: null, from: undefined }, "/files?limit=0&search="],
  [{ search: "a&b" }, "/files?search=a%26b"],
])("parameters %o", (params, path) => {
  // Sorting by name fixes the order in the expected path. Zero and the empty string stay; null and
  // undefined go.
  expect(pathWithParams({ path: "/files", params: Object.fromEntries(Object.entries(params).sort()) })).toBe(
    path,
  );
  // A path that already has a query is extended with "&".
  expect(pathWithParams({ path: "/files?x=1", params })).toMatch(/^\/files\?x=1&/);
});
