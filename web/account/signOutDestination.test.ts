import { expect, test } from "vitest";
import type { Platform } from "../platform/platform";
import { signOutDestination } from "./signOutDestination";

test.each<[platform: Platform, at: string, goesTo: string]>([
  ["web", "/workspaces/acme?tab=1", "/login?redirectUrl=%2Fworkspaces%2Facme%3Ftab%3D1"],
  ["web", "/web/meeting/42", "/web/login?redirect=%2Fweb%2Fmeeting%2F42"],
  ["desktop", "/web/meeting/42", "/login?redirectUrl=%2Fweb%2Fmeeting%2F42"],
  [
    "zoom",
    "/zoom/login?redirect=/zoom/meeting/42",
    "/zoom/login?redirect=%2Fzoom%2Fmeeting%2F42&logged_out=true",
  ],
  ["teams", "/teams/login?x=1", "/teams/login?redirect=%2Fteams%2Flogin%3Fx%3D1"],
  ["meet", "/google-meet/meeting/42", "/google-meet/login?redirect=%2Fgoogle-meet%2Fmeeting%2F42"],
])("%s at %s", (platform, at, goesTo) => {
  const { pathname, search } = new URL(at, "http://localhost");
  const { path, search: query } = signOutDestination(platform, { pathname, search });
  expect(path + query).toBe(goesTo);
});
