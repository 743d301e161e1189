// @vitest-environment jsdom
import { Suspense } from "react";
import { createRoot } from "react-dom/client";
import { matchRoutes } from "react-router";
import { expect, test, vi } from "vitest";
import { preloadSignInPage, provideSignInPages } from "../account/signInPages";
import { LOGIN_ROUTES } from "../platform/routePaths";
import { page, routeTable } from "./routeTable";

test.each([...new Set(LOGIN_ROUTES)])("%s leads to a sign-in page", (path) => {
  expect(matchRoutes(routeTable, path)?.at(-1)?.route.path).toBe("login");
});

test("a page opens although the network fails while it is loaded", async () => {
  const load = vi.fn(async () => ({ default: () => "here" }));
  load.mockRejectedValueOnce(new TypeError("Failed to fetch dynamically imported module"));
  // Later, the service would have to respond first.
  vi.spyOn(performance, "now").mockReturnValue(1_000);
  const host = document.createElement("div");
  const root = createRoot(host);
  root.render(<Suspense>{page(load)}</Suspense>);
  await vi.waitFor(() => expect(host.textContent).toBe("here"));
  root.unmount();
});

test("the sign-in page that was loaded ahead opens without a network, also where the service is asked first", async () => {
  const load = async () => ({ default: () => "sign in" });
  provideSignInPages({ "/login": load } as unknown as Parameters<typeof provideSignInPages>[0]);
  vi.spyOn(globalThis, "fetch").mockRejectedValue(new TypeError("Load failed"));
  const now = vi.spyOn(performance, "now").mockReturnValue(1_000);
  await preloadSignInPage("/login");
  now.mockReturnValue(60_000);
  const host = document.createElement("div");
  const root = createRoot(host);
  root.render(<Suspense>{page(load)}</Suspense>);
  await vi.waitFor(() => expect(host.textContent).toBe("sign in"));
  root.unmount();
  vi.restoreAllMocks();
});
