// @vitest-environment jsdom
import { matchRoutes } from "react-router";
import { expect, test } from "vitest";
import { LOGIN_ROUTES } from "../platform/routePaths";
import { routeTable } from "./routeTable";

test.each([...new Set(LOGIN_ROUTES)])("%s leads to a sign-in page", (path) => {
  expect(matchRoutes(routeTable, path)?.at(-1)?.route.path).toBe("login");
});
