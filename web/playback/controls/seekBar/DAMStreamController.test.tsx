// @vitest-environment jsdom
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { stubResizeObserver } from "../../../ui/testResizeObserver";
import { DAMClient } from "../../sync/damClient";
import { DAMStreamController } from "./DAMStreamController";

it("shows thumbnails where this viewer can seek and the picture has no watermark, and else the time alone", async () => {
  stubResizeObserver();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const load = vi.fn(async () => new Response("#EXTINF:60,\nfirst.jpg\n#EXT-X-ENDLIST"));
  vi.stubGlobal("fetch", load);
  const client = new DAMClient({
    roomId: "1",
    assetId: "a",
    duration: 60,
    thumbnailsM3u8Url: "/stills.m3u8",
  });
  const video = Object.defineProperty(document.createElement("video"), "duration", { value: 60 });
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  const queries = new QueryClient();
  const show = (readOnly: boolean, isMarked = false) =>
    act(async () =>
      root.render(
        <QueryClientProvider client={queries}>
          <DAMStreamController
            videoRef={{ current: video }}
            client={client}
            controller={{ seek: vi.fn() }}
            readOnly={readOnly}
            isMarked={isMarked}
          />
        </QueryClientProvider>,
      ),
    );
  const tooltip = () => host.querySelector("[role=tooltip]");

  await show(true);
  const bar = host.firstElementChild;
  vi.spyOn(Element.prototype, "getBoundingClientRect").mockReturnValue(new DOMRect(0, 0, 600, 8));
  act(() => void bar?.dispatchEvent(new MouseEvent("pointermove", { bubbles: true, clientX: 300 })));
  expect(tooltip()?.textContent).toBe("0:30");
  expect(load).not.toHaveBeenCalled();

  await show(false);
  await vi.waitFor(() => expect(tooltip()?.querySelector("img")).not.toBeNull());

  for (const [readOnly, isMarked] of [[true], [false, true]] as const) {
    await show(readOnly, isMarked);
    expect(tooltip()?.querySelector("img")).toBeNull();
    await show(false);
    expect(tooltip()?.querySelector("img")).not.toBeNull();
  }
  await act(async () => root.unmount());
});
