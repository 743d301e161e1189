// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { recordListPlaybackToken } from "../../../api/playbackAuth";
import { useCachedImageUrl } from "./useCachedImageUrl";

function Picture() {
  return <img alt="" src={useCachedImageUrl("/dam/iris/reel/thumbnails/0.jpg")} />;
}

it("shows an image again after the token that it was loaded with has expired", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.useFakeTimers({ toFake: ["Date"], now: 0 });
  vi.stubGlobal("fetch", async () => new Response("jpeg"));
  URL.createObjectURL = () => "blob:picture";
  recordListPlaybackToken(`.${btoa(JSON.stringify({ scope: "/dam/iris/*", iat: 0, exp: 900 }))}.`);
  const show = async () => {
    const host = document.createElement("div");
    const root = createRoot(host);
    await act(async () => root.render(<Picture />));
    await act(() => new Promise((resolve) => setTimeout(resolve)));
    const url = host.querySelector("img")?.getAttribute("src");
    act(() => root.unmount());
    return url;
  };
  expect(await show()).toBe("blob:picture");
  vi.setSystemTime(900_000);
  expect(await show()).toBe("blob:picture");
  vi.useRealTimers();
});
