// @vitest-environment jsdom
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { setDamSessionToken } from "../../../api/damSession";
import { useDamThumbnailUrl } from "./useDamThumbnailUrl";

vi.mock("../../../api/requestPlatform", () => ({ isMeetOnSafari: () => true }));

function Thumbnail({ url }: { url: string }) {
  useDamThumbnailUrl(url);
  return null;
}

it("sends the provider session to the application's own origin only", async () => {
  const fetch = vi.fn<(url: string, init: RequestInit) => Promise<Response>>(async () => Response.error());
  vi.stubGlobal("fetch", fetch);
  vi.spyOn(console, "warn").mockReturnValue();
  setDamSessionToken("box", "secret");
  const own = "/api/v1/dam/thumbnail?damType=box";
  const foreign = "https://cdn.example.com/thumbnail?damType=box";
  const root = createRoot(document.createElement("div"));
  root.render([own, foreign].map((url) => <Thumbnail key={url} url={url} />));
  await vi.waitFor(() => expect(fetch).toHaveBeenCalledTimes(2));
  expect(fetch.mock.calls.map(([url, { headers }]) => [url, headers])).toEqual([
    [own, { "x-dam-type": "box", "x-dam-session": "secret" }],
    [foreign, {}],
  ]);
  root.unmount();
});
