// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import { areBufferModesKnownAtom, userFileBufferModeAtom } from "../../policy/bufferState";
import { protectionSyncedAtom } from "../../policy/securityState";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { uploadQueueAtom } from "../../stores/uploadQueueState";
import { PreviewFrame } from "../preview/PreviewFrame";
import { addDroppedFiles } from "./fileAddOptions";

it("buffers files that were dropped before the saved buffer modes have arrived, and selects the first", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  window.desktopAPI = { getPathForFile: ({ name }: File) => `/films/${name}` } as unknown as DesktopApi;
  sharedStore.set(selectedSourceAtom, { type: "window", windowId: 7 });
  const host = document.createElement("div");
  const root = createRoot(host);
  let added: Promise<void> | undefined;
  const frame = (
    <PreviewFrame isLive={false} onFileDrop={(files) => (added = addDroppedFiles(files))}>
      {null}
    </PreviewFrame>
  );
  await act(async () => root.render(frame));
  const drop = (...names: string[]) => {
    const files = names.map((name) => new File(["film"], name, { lastModified: 1 }));
    const event = Object.assign(new Event("drop", { bubbles: true }), { dataTransfer: { files } });
    act(() => void host.firstElementChild?.dispatchEvent(event));
    return added;
  };
  const selected = () => sharedStore.get(selectedSourceAtom)?.damFile?.name;

  const first = drop("reel.mp4", "trailer.mp4");
  sharedStore.set(protectionSyncedAtom, true);
  sharedStore.set(userFileBufferModeAtom, "s3");
  sharedStore.set(areBufferModesKnownAtom, true);
  await first;
  const queued = sharedStore.get(uploadQueueAtom);
  expect(queued.map((item) => [item.fileName, item.uploadDeferred])).toEqual([
    ["reel.mp4", undefined],
    ["trailer.mp4", undefined],
  ]);
  await vi.waitFor(() => expect(selected()).toBe("reel.mp4"));
  await drop("trailer.mp4");
  await vi.waitFor(() => expect(selected(), "one that is listed already").toBe("trailer.mp4"));
  await act(async () => root.unmount());
  vi.unstubAllGlobals();
});
