// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { mediaPackageApi } from "../../api/mediaPackageApi";
import { mediaPackageChannelCountAtom } from "../../ingest/channel/queue/mediaPackageState";
import { areBufferModesKnownAtom, userFileBufferModeAtom } from "../../policy/bufferState";
import { presentedSourceAtom } from "../../stores/presentation";
import { fileNameOf, selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { mediaPackageQueueAtom } from "../../stores/uploadQueueState";
import { setSelectedSource } from "../../streaming/store/presentationSetters";
import { streaming } from "../../streaming/streaming";
import { createTestStreaming } from "../../streaming/testStreaming";
import { addLocalFiles } from "./addLocalFiles";

vi.mock("../../ingest/channel/queue/processQueue", () => ({
  processQueue() {},
  refuseUnusable: async () => false,
}));
vi.mock("../../media/thumbnails/poster", () => ({ extractPoster: async () => undefined }));
vi.mock("../../streaming/streaming", () => ({ streaming: {} }));

const add = (...names: string[]) =>
  addLocalFiles(names.map((name) => new File([name], name, { lastModified: 1 })));
const selected = () => fileNameOf(sharedStore.get(selectedSourceAtom));

function openPage(mode: "manual" | "s3" | "mediapackage") {
  const presenting = createTestStreaming();
  void Object.assign(streaming, presenting);
  vi.stubGlobal("desktopAPI", { getPathForFile: ({ name }: File) => `/films/${name}` });
  sharedStore.set(areBufferModesKnownAtom, true);
  sharedStore.set(userFileBufferModeAtom, mode);
  sharedStore.set(mediaPackageQueueAtom, []);
  sharedStore.set(mediaPackageChannelCountAtom, null);
  return presenting;
}

it.each(["manual", "s3", "mediapackage"] as const)(
  "presents the first of the films that are added after Stop, and none that is added before (%s)",
  async (mode) => {
    const presenting = openPage(mode);
    vi.spyOn(mediaPackageApi, "claimChannel").mockImplementation(async ({ fileName }) => ({
      channelId: `${fileName}`,
    }));
    async function present(name: string): Promise<void> {
      await vi.waitFor(() => expect(selected()).toBe(name));
      await presenting.toggleStreaming();
      await add("added while live.mov");
      expect(fileNameOf(sharedStore.get(presentedSourceAtom))).toBe(name);
      await presenting.toggleStreaming();
    }

    await add("former.mov");
    await present("former.mov");
    await add("next 1.mov", "next 2.mov");
    await present("next 1.mov");
    // They are listed already.
    await add("next 2.mov", "former.mov");
    await present("next 2.mov");
  },
);

it("selects the film that was added last, whichever has its channel first", async () => {
  void openPage("mediapackage");
  const claims = new Map<string | undefined, () => void>();
  vi.spyOn(mediaPackageApi, "claimChannel").mockImplementation(({ fileName }) => {
    return new Promise((resolve) => claims.set(fileName, () => resolve({ channelId: `${fileName}` })));
  });
  for (const name of ["former.mov", "next.mov"]) {
    void add(name);
    await vi.waitFor(() => expect(claims.has(name)).toBe(true));
  }
  claims.get("former.mov")?.();
  await vi.waitFor(() => expect(sharedStore.get(mediaPackageQueueAtom)[0]?.status).toBe("queued"));
  await new Promise((resolve) => setTimeout(resolve));
  expect(selected()).toBeNull();
  // The engine sent its status before it was told to close that.
  setSelectedSource({ type: "file", filePath: "/films/former.mov" });
  claims.get("next.mov")?.();
  await vi.waitFor(() => expect(selected()).toBe("next.mov"));
});
