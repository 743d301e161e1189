import type { ErrorEvent } from "@sentry/react";
import { expect, it } from "vitest";
import { beforeSend } from "./crashReportFilter";

const url = "https://app.example/open-desktop?from=web&code=S3CRET";
const send = (fields: Partial<ErrorEvent>) => beforeSend({ type: undefined, ...fields });

it.each<[where: string, Partial<ErrorEvent>]>([
  ["message", { message: `Could not open ${url}` }],
  ["page's URL", { request: { url } }],
  ["referrer", { request: { headers: { Referer: url } } }],
  ["return URL in the page's URL", { request: { url: `/login?redirect=${encodeURIComponent(url)}` } }],
  ["tags", { tags: { url } }],
  ["extras", { extra: { config: { urls: [url] } } }],
  ["contexts", { contexts: { route: { url } } }],
  ["breadcrumbs", { breadcrumbs: [{ category: "navigation", data: { from: url } }] }],
  ["error's text", { exception: { values: [{ value: `POST ${url} failed` }] } }],
  ["stack", { exception: { values: [{ stacktrace: { frames: [{ filename: url }] } }] } }],
])("hides a sign-in code in the %s, and keeps the rest", (_where, fields) => {
  const expected = JSON.stringify(fields).replace("S3CRET", "[hidden]");
  expect(JSON.stringify(send(fields))).toBe(expected);
});

it.each<[what: string, Partial<ErrorEvent>, isSent: boolean]>([
  ["an aborted request", { exception: { values: [{ type: "AbortError" }] } }, false],
  ["a lost network", { exception: { values: [{ value: "AxiosError: Network Error" }] } }, false],
  ["a visitor who is not signed in", { tags: { url: "/users/me", status: 403 } }, false],
  ["a failure of the same request", { tags: { url: "/users/me", status: 500 } }, true],
])("%s", (_what, fields, isSent) => {
  expect(send(fields) !== null).toBe(isSent);
});
