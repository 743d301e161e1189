// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { webPublisherController } from "../../../publishing/realTime/webPublisherController";
import { browserFileList } from "../../../stores/browserFileList";
import { sharedStore } from "../../../stores/sharedStore";
import { PresentPreview } from "./PresentPreview";

it("says what to do in place of a file that can't be shown, until another is chosen", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.stubGlobal("URL", Object.assign(URL, { createObjectURL: () => "blob:a", revokeObjectURL() {} }));
  vi.spyOn(HTMLMediaElement.prototype, "load").mockReturnValue();
  const host = document.createElement("div");
  const root = createRoot(host);
  const video = { current: null as HTMLVideoElement | null };
  const [broken, good] = browserFileList.addFiles([new File([], "a.mov"), new File([], "b.mp4")]);
  browserFileList.select(broken?.id ?? null);
  act(() => root.render(<PresentPreview videoRef={video} getFrameSeconds={() => 0.04} />));
  const isTold = () => host.textContent?.includes("Select a video file to present");
  expect(isTold()).toBe(false);
  act(() => void video.current?.dispatchEvent(new Event("error")));
  expect(isTold()).toBe(true);
  act(() => browserFileList.select(good?.id ?? null));
  expect(isTold()).toBe(false);
  act(() => root.unmount());
  vi.unstubAllGlobals();
});

it("doesn't interrupt the preview of a capture that goes live", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.spyOn(HTMLMediaElement.prototype, "play").mockResolvedValue();
  const load = vi.spyOn(HTMLMediaElement.prototype, "load").mockClear().mockReturnValue();
  const capture = { getAudioTracks: () => [] } as unknown as MediaStream;
  browserFileList.clear();
  const view = { kind: "screen", file: null, fileName: null, previewStream: capture } as const;
  sharedStore.set(webPublisherController.snapshotAtom, {
    lifecycle: { status: "preview", ...view },
    error: null,
  });
  const root = createRoot(document.createElement("div"));
  act(() => root.render(<PresentPreview videoRef={{ current: null }} getFrameSeconds={() => 0.04} />));
  const live = { status: "publishing", roomId: "room", ...view } as const;
  act(() => sharedStore.set(webPublisherController.snapshotAtom, { lifecycle: live, error: null }));
  expect(load).not.toHaveBeenCalled();
  act(() => root.unmount());
  vi.unstubAllGlobals();
});
