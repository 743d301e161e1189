// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { storeFileBufferMode } from "../../policy/bufferState";
import { applyFeatureDefaults } from "../../policy/securityState";
import { sharedStore } from "../../stores/sharedStore";
import { type UploadQueueItem, uploadQueueAtom } from "../../stores/uploadQueueState";
import { DialogManager } from "../../ui/DialogManager";
import { ForensicWatermarkSection } from "./ForensicWatermarkSection";

it("says before it is turned on that a running upload will be cancelled", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  storeFileBufferMode("s3");
  applyFeatureDefaults(undefined);
  const item = { id: "a", source: "local", status: "processing", progress: 62 } as UploadQueueItem;
  sharedStore.set(uploadQueueAtom, [item]);
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  act(() =>
    root.render(
      <>
        <ForensicWatermarkSection variant="desktop" />
        <DialogManager />
      </>,
    ),
  );
  act(() => host.querySelector<HTMLElement>("[role=switch]")?.click());
  expect(document.body.textContent).toContain("This cancels an upload that is at 62%.");
  act(() => root.unmount());
  vi.unstubAllGlobals();
});
