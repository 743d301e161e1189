import { expect, test } from "vitest";
import { cleanLink, routeDeepLink } from "./deepLinkRoute";

const route = (link: string): unknown => routeDeepLink(cleanLink(link), "quorvane");

test.each([
  ["quorvane://open", { to: "open" }],
  [`' "quorvane://open" '`, { to: "open" }],
  ["quorvane://anything/open", { to: "open" }],
  ["quorvane://open/", { to: "unknown", path: "/" }],
  ["quorvane://callback?code=a", { to: "signIn", bringForward: true }],
  [
    "quorvane://dam/callback?damSession=s%2F1&damType=box",
    { to: "damCallback", sessionId: "s/1", damType: "box" },
  ],
  ["quorvane://dam/callback?damType=box", { to: "damCallback", sessionId: null, damType: "box" }],
  ["quorvane://x/join?room=7", { to: "join", room: "7" }],
  ["quorvane://x/join?room=callback", { to: "signIn", bringForward: true }],
  ["quorvane://x/join", { to: "nowhere" }],
  ["quorvane://join?room=7", { to: "unknown", path: "" }],
  ["quorvane://x/auth?code=a", { to: "signIn", bringForward: false }],
  ["quorvane://", { to: "unknown", path: "" }],
])("%s", (link, expected) => {
  expect(route(link)).toEqual(expected);
});

test("a bare word is no link", () => {
  expect(() => route("open")).toThrow();
});
