import { beforeEach, expect, test, vi } from "vitest";
import { refreshApiBaseUrl } from "../http/desktopApiClient";
import { fetchJanusToken } from "./fetchJanusToken";

const fetch = vi.hoisted(() => vi.fn<(url: string) => Promise<Response>>());
vi.mock("electron", () => ({
  app: { getVersion: () => "1.2.3" },
  net: { fetch },
  session: { defaultSession: { cookies: { get: async () => [] } } },
}));

beforeEach(() => {
  for (const kind of ["log", "error"] as const) vi.spyOn(console, kind).mockReturnValue();
  refreshApiBaseUrl("https://app.example.com/desktop");
});

test.each(["<html>", "null", '{"token":""}'])("%s is no token", async (body) => {
  fetch.mockResolvedValue(new Response(body));
  await expect(fetchJanusToken()).rejects.toThrow("Invalid token response");
});
