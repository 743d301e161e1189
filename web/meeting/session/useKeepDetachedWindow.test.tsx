// @vitest-environment jsdom
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { useKeepDetachedWindow } from "./useKeepDetachedWindow";

function Page({ isEngineLoaded = false }) {
  useKeepDetachedWindow(isEngineLoaded ? undefined : "m1");
  return null;
}

it("keeps a share's window in a meeting client until the presenter's part takes over", async () => {
  const posted: string[] = [];
  class WindowChannel {
    postMessage = ({ type }: { type: string }) => posted.push(type);
    addEventListener() {}
    close() {}
  }
  vi.stubGlobal("BroadcastChannel", WindowChannel);
  window.history.replaceState(null, "", "/teams/meeting/m1");
  const root = createRoot(document.createElement("div"));
  root.render(<Page />);
  await vi.waitFor(() => expect(posted).toEqual(["meeting-alive"]));
  window.dispatchEvent(new Event("pagehide"));
  expect(posted).toEqual(["meeting-alive", "call-ended"]);
  root.render(<Page isEngineLoaded />);
  await vi.waitFor(() => {
    posted.length = 0;
    window.dispatchEvent(new Event("pagehide"));
    expect(posted).toEqual([]);
  });
});
