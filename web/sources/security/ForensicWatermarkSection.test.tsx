// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { storeFileBufferMode } from "../../policy/bufferState";
import { sharedStore } from "../../stores/sharedStore";
import { type UploadQueueItem, uploadQueueAtom } from "../../stores/uploadQueueState";
import { ForensicWatermarkSection } from "./ForensicWatermarkSection";

it("says before it is turned on that a running upload will be cancelled", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  storeFileBufferMode("s3");
  sharedStore.set(uploadQueueAtom, [{ id: "a", source: "local", status: "processing" } as UploadQueueItem]);
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  act(() => root.render(<ForensicWatermarkSection variant="desktop" />));
  act(() => host.querySelector<HTMLElement>("[role=switch]")?.click());
  expect(document.body.textContent).toContain("This will cancel the file buffering in progress.");
  act(() => root.unmount());
  vi.unstubAllGlobals();
});
