// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { apiClient } from "../../api/client";
import { testRefusal } from "../../api/testRefusal";
import { tryBucketUpload, uploadStatusOf } from "./tryBucketUpload";

const URLS = { urls: { "clear/master.m3u8": { uploadUrl: "https://bucket.test/a", fileUrl: "" } } };

it.each<[storage: string, stored: () => Promise<unknown>, isSigned: boolean, status: string, ok: boolean]>([
  ["takes it", async () => ({ ok: true }), true, "ok", true],
  [
    "has no CORS configuration",
    () => Promise.reject(new TypeError("Failed to fetch")),
    true,
    "failed",
    false,
  ],
  ["denies it", async () => ({ ok: false }), true, "failed", false],
  ["wasn't asked", async () => ({ ok: true }), false, "untried", true],
])(
  "tries an upload for the workspace that is shown: storage %s",
  async (_storage, stored, isSigned, status, ok) => {
    const organizations: unknown[] = [];
    vi.spyOn(apiClient, "adapter").mockImplementation(async (request) => {
      if (request.path === "/workspaces/acme") {
        const data = { slug: "acme", type: "org", organization: { id: "org_acme" } };
        return { status: 200, headers: {}, data, request };
      }
      organizations.push(request.headers["x-organization-id"]);
      if (!isSigned) throw testRefusal(403);
      return { status: 200, headers: {}, data: URLS, request };
    });
    vi.stubGlobal("fetch", vi.fn(stored));
    const result = await tryBucketUpload("acme");
    expect([uploadStatusOf(result), result.ok]).toEqual([status, ok]);
    expect(new Set(organizations)).toEqual(new Set(["org_acme"]));
  },
);
