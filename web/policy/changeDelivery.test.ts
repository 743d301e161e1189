// @vitest-environment jsdom
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { usersApi } from "../api/usersApi";
import { sharedStore } from "../stores/sharedStore";
import { type UploadQueueItem, uploadQueueAtom } from "../stores/uploadQueueState";
import { currentWorkspaceSlugAtom } from "../stores/workspaceState";
import { dialogRegistryAtom } from "../ui/dialogs";
import { bufferEntitlementsAtom, storeFileBufferMode, workspaceFileBufferDefaultAtom } from "./bufferState";
import { changeDelivery, lossByDelivery, onDeliveryChange } from "./changeDelivery";
import { applyFeatureDefaults } from "./securityState";
import { DRM_ON, FORENSIC_ON, protectionToggles } from "./useProtection";

const UPLOAD = { id: "a", fileName: "a.mp4", source: "local", status: "processing", progress: 62 };
const WAITING = { ...UPLOAD, id: "b", status: "queued", progress: 0 };
const LOSS = "This cancels 2 unfinished uploads.";
const heard = vi.fn();
const question = () => sharedStore.get(dialogRegistryAtom).confirm;

beforeEach(() => {
  vi.spyOn(usersApi, "updateBufferPreferences").mockResolvedValue({});
  sharedStore.set(currentWorkspaceSlugAtom, crypto.randomUUID());
  sharedStore.set(bufferEntitlementsAtom, { s3Dam: true, mediaPackage: true });
  sharedStore.set(workspaceFileBufferDefaultAtom, null);
  heard.mockClear();
  onTestFinished(onDeliveryChange(heard));
  sharedStore.set(uploadQueueAtom, [UPLOAD, WAITING] as UploadQueueItem[]);
  applyFeatureDefaults(undefined);
  storeFileBufferMode("s3");
});

it.each([
  ["another mode", { mode: "mediapackage" }, LOSS],
  ["the same mode", { mode: "s3" }, ""],
  ["the forensic watermark, which needs real time", FORENSIC_ON, LOSS],
  ["DRM, which buffers, too", DRM_ON, ""],
] as const)("knows what %s would cost", (_which, choice, loss) => expect(lossByDelivery(choice)).toBe(loss));

it("asks before DRM is turned off where only that has made files buffered", async () => {
  storeFileBufferMode("manual");
  protectionToggles.enableDrm();
  protectionToggles.disableDrm();
  expect(question()?.body).toContain(LOSS);
  expect(heard.mock.lastCall).toMatchObject([{ from: "manual", to: "s3", isDrmNew: true }]);
  await question()?.onConfirm();
  expect(heard.mock.lastCall).toMatchObject([{ from: "s3", to: "manual", isDrmNew: false }]);
});

it("changes at once what costs nothing", () => {
  sharedStore.set(uploadQueueAtom, []);
  const apply = vi.fn();
  changeDelivery({ mode: "mediapackage" }, apply);
  expect(apply).toHaveBeenCalledOnce();
});

it("tells nobody to clean up when an administrator changes the defaults", () => {
  storeFileBufferMode("manual");
  sharedStore.set(workspaceFileBufferDefaultAtom, "mediapackage");
  applyFeatureDefaults({ drmDefault: "always" });
  expect(heard).not.toHaveBeenCalled();
});
