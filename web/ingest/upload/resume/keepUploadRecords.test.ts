// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import type { DesktopApi } from "../../../../src/shared/desktopApi";
import { userCell } from "../../../stores/identityState";
import { autoReloadBlockerAtom, lossAtom } from "../../../stores/loss";
import { sharedStore } from "../../../stores/sharedStore";
import { mediaPackageQueueAtom, uploadQueueAtom } from "../../../stores/uploadQueueState";
import { currentWorkspaceSlugAtom, PERSONAL_WORKSPACE_SLUG } from "../../../stores/workspaceState";
import { uploadQueue } from "../queue/uploadQueue";
import { keepUploadRecords } from "./keepUploadRecords";
import { ReadGrant } from "./ReadGrant";
import { createRangeFile, resumeBufferedUploadItem } from "./resumeBufferedUploadItem";
import { readUploadRecords } from "./resumeRecord";

const revokeRead = vi.fn(async () => true);
const grantRead = vi.fn(async ({ name }: File) => ({ path: `/${name}`, size: 1, mtimeMs: 1 }));
const signIn = (id: string) => sharedStore.set(userCell, { id, email: "" });
const add = (fileName: string) =>
  uploadQueue.addToQueue({ source: "local", fileName, file: new File(["x"], fileName), addedAt: 7 });
const listed = () =>
  sharedStore
    .get(uploadQueueAtom)
    .map(({ fileName, status, error, addedAt }) => [fileName, status, error, addedAt]);

it("lists a person's uploads again after a reload, failed ones with their reason, and nobody else's", async () => {
  vi.stubGlobal("desktopAPI", { files: { grantRead, revokeRead } } as unknown as DesktopApi);
  sharedStore.set(currentWorkspaceSlugAtom, PERSONAL_WORKSPACE_SLUG);
  signIn("iris");
  const end = keepUploadRecords();
  const [, bad] = [add("a.mov"), add("bad.mov")];
  uploadQueue.tell(bad, { type: "stopped", why: "refused", error: "No video" });
  await vi.waitFor(() => expect(readUploadRecords()).toHaveLength(2));
  expect([sharedStore.get(lossAtom)?.uploads, sharedStore.get(autoReloadBlockerAtom)]).toEqual([[0], null]);
  sharedStore.set(mediaPackageQueueAtom, [{ id: "m", name: "reel.mp4", status: "ingesting" }]);
  expect(sharedStore.get(autoReloadBlockerAtom)?.uploads, "a film on its way into a channel").toHaveLength(1);
  sharedStore.set(mediaPackageQueueAtom, []);
  end();
  const expected = [
    ["a.mov", "queued", null, 7],
    ["bad.mov", "failed", "No video", 7],
  ];

  sharedStore.set(uploadQueueAtom, []);
  keepUploadRecords()();
  expect(listed()).toEqual(expected);

  sharedStore.set(uploadQueueAtom, []);
  signIn("noel");
  keepUploadRecords()();
  expect([listed(), readUploadRecords()]).toEqual([[], []]);
  vi.unstubAllGlobals();
});

it("finds a restored upload's file after the next reload where it was picked again", async () => {
  const granted = vi.fn(async () => ({ path: "/moved/a.mov", size: 1, mtimeMs: 1 }));
  vi.stubGlobal("desktopAPI", { files: { grantRead: granted, revokeRead } } as unknown as DesktopApi);
  const file = new File(["x"], "a.mov");
  const source = { path: "/a.mov", size: 1, mtimeMs: 1 };
  const resume = { segments: [], thumbs: [], pdtAnchorEpochMs: 1, totalChunks: 0, anchor: 0, source };
  const end = keepUploadRecords();
  const id = uploadQueue.addToQueue({
    source: "local",
    fileName: "a.mov",
    file: createRangeFile({ ...source, name: "a.mov", type: "" }, { stat: vi.fn(), readRange: vi.fn() }),
    localFilePath: "/a.mov",
    resume,
  });
  expect(readUploadRecords()).toMatchObject([{ path: "/a.mov" }]);
  uploadQueue.updateItem(id, { file, localFilePath: "/moved/a.mov" });
  await vi.waitFor(() => expect(readUploadRecords()).toMatchObject([{ path: "/moved/a.mov" }]));
  end();
  vi.unstubAllGlobals();
});

it("lets a presentation go on with an upload that is listed again after a reload", async () => {
  const files = { grantRead, revokeRead, stat: async () => null };
  vi.stubGlobal("desktopAPI", { files } as unknown as DesktopApi);
  const film = { v: 1, assetId: "a", owner: "noel ", fileName: "a.mov", fileType: "", path: "/a.mov" };
  const progress = { pdtAnchorEpochMs: 1, totalChunks: 40, anchor: 0, segments: "0-2", thumbs: "0" };
  const stored = [{ ...film, size: 1, mtimeMs: 1, ...progress }];
  sessionStorage.setItem("publisher-buffered-upload", JSON.stringify(stored));
  keepUploadRecords()();
  expect(uploadQueue.getItemById("a")).toMatchObject({ progress: 8 });
  expect(await resumeBufferedUploadItem("a", "local")).toMatchObject({ resume: { segments: [0, 1, 2] } });
  vi.unstubAllGlobals();
});

it("keeps a file readable until the last upload of it has ended", async () => {
  vi.stubGlobal("desktopAPI", { files: { grantRead, revokeRead } } as unknown as DesktopApi);
  const grants = ["1", "2"].map((id) => ReadGrant.of(id, new File(["x"], "same.mov")));
  for (const grant of grants) {
    grant.persistResumeRecord({});
    await grant.request();
  }
  grants[0]?.releaseReadGrant();
  expect(revokeRead).not.toHaveBeenCalled();
  grants[1]?.releaseReadGrant();
  expect(revokeRead).toHaveBeenCalledWith("/same.mov");
  vi.unstubAllGlobals();
});

it("keeps the permission to read a file whose upload begins anew", async () => {
  vi.stubGlobal("desktopAPI", { files: { grantRead, revokeRead } } as unknown as DesktopApi);
  signIn("iris");
  const end = keepUploadRecords();
  const former = add("anew.mov");
  await vi.waitFor(() => expect(readUploadRecords()).toMatchObject([{ assetId: former }]));
  const item = uploadQueue.getItemById(former);
  if (item) uploadQueue.beginAnew(item);
  revokeRead.mockClear();
  ReadGrant.find(former)?.releaseReadGrant();
  expect(revokeRead).not.toHaveBeenCalled();
  expect(readUploadRecords()).toMatchObject([{ path: "/anew.mov" }]);
  end();
  uploadQueue.clearQueue();
  vi.unstubAllGlobals();
});
