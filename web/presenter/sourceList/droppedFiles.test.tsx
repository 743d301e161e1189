// @vitest-environment jsdom

import { act } from "react";
import { createRoot } from "react-dom/client";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import { mediaPackageApi } from "../../api/mediaPackageApi";
import { areBufferModesKnownAtom, userFileBufferModeAtom } from "../../policy/bufferState";
import { protectionSyncedAtom } from "../../policy/securityState";
import { addLocalFiles } from "../../sources/files/useLocalFileSelect";
import { localFileRecordsAtom } from "../../stores/localFiles";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { mediaPackageQueueAtom, uploadQueueAtom } from "../../stores/uploadQueueState";
import { DamType } from "../../stores/vocabulary";
import { beginWork } from "../../streaming/store/presentationWork";
import { streaming } from "../../streaming/streaming";
import { PreviewFrame } from "../preview/PreviewFrame";

vi.mock("../../ingest/channel/queue/processQueue", () => ({
  processQueue() {},
  refuseUnusable: async () => false,
}));
vi.mock("../../media/thumbnails/poster", () => ({ extractPoster: async () => undefined }));

const selected = () => sharedStore.get(selectedSourceAtom)?.damFile?.name;
const film = (name: string, lastModified = 1) => new File(["film"], name, { lastModified });

beforeEach(() => {
  vi.stubGlobal("desktopAPI", {
    getPathForFile: ({ name, lastModified }: File) => `/films/${lastModified}/${name}`,
  } as unknown as DesktopApi);
  onTestFinished(() => void vi.unstubAllGlobals());
  sharedStore.set(uploadQueueAtom, []);
  sharedStore.set(selectedSourceAtom, { type: "window", windowId: 7 });
  sharedStore.set(userFileBufferModeAtom, "s3");
});

it("buffers files that were dropped before the saved buffer modes have arrived, and selects the first", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.createElement("div");
  const root = createRoot(host);
  let added: Promise<void> | undefined;
  const frame = (
    <PreviewFrame isLive={false} onFileDrop={(files) => (added = addLocalFiles(files))}>
      {null}
    </PreviewFrame>
  );
  await act(async () => root.render(frame));
  const drop = (...names: string[]) => {
    const files = names.map((name) => film(name));
    const event = Object.assign(new Event("drop", { bubbles: true }), { dataTransfer: { files, items: [] } });
    act(() => void host.firstElementChild?.dispatchEvent(event));
    return added;
  };

  const first = drop("reel.mp4", "trailer.mp4");
  sharedStore.set(protectionSyncedAtom, true);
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
});

it("leaves alone what was chosen while the saved buffer modes were still on their way", async () => {
  sharedStore.set(areBufferModesKnownAtom, false);
  const added = addLocalFiles([film("reel.mp4")]);
  await streaming.selectSource({ type: "miris", mirisAssetUuid: "8" });
  sharedStore.set(areBufferModesKnownAtom, true);
  await added;
  await new Promise((resolve) => setTimeout(resolve));
  expect([selected(), sharedStore.get(uploadQueueAtom).length]).toEqual([undefined, 1]);
});

it("selects the dropped cut of a film, whichever others are listed", async () => {
  const stored = { s3Key: "stored", name: "reel.mp4", uploadedAt: 1, isPrepared: true };
  sharedStore.set(localFileRecordsAtom, [stored]);
  onTestFinished(() => sharedStore.set(localFileRecordsAtom, []));
  const cuts = [film("reel.mp4", 2), film("reel.mp4", 3)];
  const selectedFile = () => {
    const assetId = sharedStore.get(selectedSourceAtom)?.damFile?.assetId;
    return sharedStore.get(uploadQueueAtom).find(({ id }) => id === assetId)?.file;
  };
  for (const cut of [...cuts, ...cuts]) {
    await addLocalFiles([cut]);
    await vi.waitFor(() => expect(selectedFile()).toBe(cut));
  }
  expect(sharedStore.get(uploadQueueAtom)).toHaveLength(2);
});

it("selects a film that is dropped while the presentation before still ends", async () => {
  const stopping = beginWork("stopping");
  void addLocalFiles([film("reel.mp4")]);
  await vi.waitFor(() => expect(sharedStore.get(uploadQueueAtom)).toHaveLength(1));
  stopping.end();
  await vi.waitFor(() => expect(selected()).toBe("reel.mp4"));
});

it("selects a film for a channel as soon as it has one, unless something was chosen since", async () => {
  sharedStore.set(userFileBufferModeAtom, "mediapackage");
  let onClaim = () => {};
  vi.spyOn(mediaPackageApi, "claimChannel").mockImplementation(async ({ fileName }) => {
    onClaim();
    return { channelId: `mp-${fileName}` };
  });
  await addLocalFiles([film("reel.mp4")]);
  await vi.waitFor(() => expect(selected()).toBe("reel.mp4"));
  const damFile = { assetId: "other", name: "other.mp4", damType: DamType.LOCAL };
  onClaim = () => void streaming.selectSource({ type: "dam", damFile });
  await addLocalFiles([film("trailer.mp4")]);
  await vi.waitFor(() => expect(sharedStore.get(mediaPackageQueueAtom).at(-1)?.status).toBe("queued"));
  expect(selected()).toBe("other.mp4");
});
