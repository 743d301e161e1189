// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { damApi } from "../../api/damApi";
import { sharedStore } from "../../stores/sharedStore";
import { type UploadQueueItem, uploadQueueAtom } from "../../stores/uploadQueueState";
import { createTestStreaming } from "../../streaming/testStreaming";
import { dialogRegistryAtom, dialogs } from "../../ui/dialogs";
import "./realtimeGuards";

const upload = (id: string, facts: Partial<UploadQueueItem> = {}) =>
  ({
    ...{ id, source: "local", fileName: `${id}.mp4`, localFilePath: `/films/${id}.mp4` },
    ...{ status: "queued", progress: 5, file: new File([], id), ...facts },
  }) as UploadQueueItem;
const question = () => sharedStore.get(dialogRegistryAtom).confirm;
const queued = () =>
  sharedStore
    .get(uploadQueueAtom)
    .map((item) => `${item.fileName}${item.uploadDeferred ? " in real time" : ""}`);

it.each<[film: string, facts: Partial<UploadQueueItem>, isAsked: boolean]>([
  ["that is being uploaded only if the presenter gives that up", {}, true],
  ["that viewers can load already without a question", { status: "processing" }, false],
])("sends a film in real time %s", async (_film, facts, isAsked) => {
  vi.spyOn(damApi, "cancelUpload").mockResolvedValue({});
  sharedStore.set(uploadQueueAtom, [upload("a", facts), upload("other")]);
  const { switchMode, selectSource } = createTestStreaming();
  await selectSource({ type: "dam", damFile: { assetId: "a", name: "a.mp4", damType: "local" } });

  const declined = switchMode("webrtc");
  await vi.waitFor(() => expect(question() !== null || !isAsked).toBe(true));
  if (isAsked) {
    question()?.onCancel?.();
    dialogs.close("confirm");
    expect([await declined, queued()]).toEqual([false, ["a.mp4", "other.mp4"]]);
    const agreed = switchMode("webrtc");
    await vi.waitFor(() => expect(question()).not.toBeNull());
    await question()?.onConfirm();
    expect([await agreed, queued()]).toEqual([true, ["other.mp4", "a.mp4 in real time"]]);
  } else expect([await declined, queued()]).toEqual([true, ["a.mp4", "other.mp4"]]);
});
