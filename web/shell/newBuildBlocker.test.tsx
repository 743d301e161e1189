// @vitest-environment jsdom
import type { ReactNode } from "react";
import { createRoot } from "react-dom/client";
import { MemoryRouter } from "react-router";
import { expect, it, onTestFinished, vi } from "vitest";
import type { WorkspaceListEntry } from "../api/workspacesApi";
import { workspacesApi } from "../api/workspacesApi";
import { VerificationCodeInput } from "../signin/VerificationCodeInput";
import { type SelectedSource, selectedSourceAtom } from "../stores/selectedSource";
import { sharedStore } from "../stores/sharedStore";
import { type UploadQueueItem, uploadQueueAtom } from "../stores/uploadQueueState";
import { watermarkTextAtom } from "../streaming/store/streamingState";
import { Dialog, DialogContent } from "../ui/Dialog";
import { stubResizeObserver } from "../ui/testResizeObserver";
import CreateOrganization from "../workspace/setup/CreateOrganization";
import { newBuildReloadBlocker } from "./newBuildBlocker";
import { QueryProvider } from "./QueryProvider";

it.each<[what: string, view: () => ReactNode]>([
  [
    "an open dialog",
    () => (
      <Dialog open>
        <DialogContent aria-label="Connect your own S3 bucket" aria-describedby={undefined} />
      </Dialog>
    ),
  ],
  [
    "the entry of a mailed code",
    () => <VerificationCodeInput email="" onSuccess={vi.fn()} onResend={vi.fn()} />,
  ],
  ["the set-up of a workspace", () => <CreateOrganization />],
])("a new build waits for %s, also when nothing has the focus", async (_what, view) => {
  stubResizeObserver();
  const unfinished = {
    slug: "acme",
    type: "org",
    role: "owner",
    status: "pending_setup",
  } as WorkspaceListEntry;
  vi.spyOn(workspacesApi, "listWorkspaces").mockResolvedValue([unfinished]);
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  const show = (shown: ReactNode) =>
    root.render(
      <QueryProvider>
        <MemoryRouter>{shown}</MemoryRouter>
      </QueryProvider>,
    );
  show(view());
  await vi.waitFor(() => {
    (document.activeElement as HTMLElement | null)?.blur();
    expect(newBuildReloadBlocker()).toBe("editing");
  });
  show(null);
  await vi.waitFor(() => expect(newBuildReloadBlocker()).toBeNull());
  root.unmount();
});

it("a new build waits while files are listed for real time, which a new page wouldn't know", () => {
  const file = { fileName: "reel.mp4", source: "local", status: "queued", uploadDeferred: true };
  sharedStore.set(uploadQueueAtom, [file as UploadQueueItem]);
  expect(newBuildReloadBlocker()).toBe("uploading");
  sharedStore.set(uploadQueueAtom, []);
  expect(newBuildReloadBlocker()).toBeNull();
});

it("a new build waits while a text watermark is set, which the next presentation would forget", () => {
  sharedStore.set(watermarkTextAtom, "Northlight");
  expect(newBuildReloadBlocker()).toBe("editing");
  sharedStore.set(watermarkTextAtom, "");
  expect(newBuildReloadBlocker()).toBeNull();
});

it("a new build waits for ten minutes after a window was picked, which a new page wouldn't know", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  sharedStore.set(selectedSourceAtom, { type: "window", id: "1", name: "Cut" } as SelectedSource);
  vi.advanceTimersByTime(599_000);
  expect(newBuildReloadBlocker()).toBe("presenting");
  vi.advanceTimersByTime(2_000);
  expect(newBuildReloadBlocker()).toBeNull();
});
