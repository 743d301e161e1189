// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { authorizedFetch, mediaPackageApi } from "./mediaPackageApi";

vi.mock("../platform/sessionBearer", () => ({ sessionBearerHeaders: () => ({ authorization: "Bearer a" }) }));

test.each([
  ["/api/v1/time", true],
  [`${location.origin}/api/v1/time`, true],
  ["https://storage.example/api/seg0.ts", false],
  ["//storage.example/seg0.ts", false],
])("%s gets the session's token: %s", async (url, getsToken) => {
  const sent = vi.spyOn(globalThis, "fetch").mockResolvedValue(new Response());
  await authorizedFetch(url);
  expect(new Headers(sent.mock.calls[0]?.[1]?.headers).has("authorization")).toBe(getsToken);
});

test("a completion that is refused for an analytics field is repeated with only the time", async () => {
  const sent = vi
    .spyOn(globalThis, "fetch")
    .mockResolvedValueOnce(new Response("unknown: sourceBitrate", { status: 400 }))
    .mockResolvedValueOnce(Response.json({}));
  await mediaPackageApi.markChannelReady("mp-1", 5, { sourceBitrate: 9, sourceContainer: "" });
  expect(sent.mock.calls.map(([, init]) => JSON.parse(String(init?.body)))).toEqual([
    { firstSegmentEpochMs: 5, sourceBitrate: 9 },
    { firstSegmentEpochMs: 5 },
  ]);
});
