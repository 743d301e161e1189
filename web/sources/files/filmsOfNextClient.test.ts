// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { mediaPackageApi } from "../../api/mediaPackageApi";
import { areBufferModesKnownAtom, userFileBufferModeAtom } from "../../policy/bufferState";
import { presentedSourceAtom } from "../../stores/presentation";
import { fileNameOf, selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { streaming } from "../../streaming/streaming";
import { createTestStreaming } from "../../streaming/testStreaming";
import { addLocalFiles } from "./addLocalFiles";

vi.mock("../../ingest/channel/queue/processQueue", () => ({
  processQueue() {},
  refuseUnusable: async () => false,
}));
vi.mock("../../media/thumbnails/poster", () => ({ extractPoster: async () => undefined }));
vi.mock("../../streaming/streaming", () => ({ streaming: {} }));

it.each(["manual", "s3", "mediapackage"] as const)(
  "presents the first of the films that are added after Stop, and none that is added before (%s)",
  async (mode) => {
    const presenting = createTestStreaming();
    void Object.assign(streaming, presenting);
    vi.stubGlobal("desktopAPI", { getPathForFile: ({ name }: File) => `/films/${name}` });
    vi.spyOn(mediaPackageApi, "claimChannel").mockImplementation(async ({ fileName }) => ({
      channelId: `${fileName}`,
    }));
    sharedStore.set(areBufferModesKnownAtom, true);
    sharedStore.set(userFileBufferModeAtom, mode);
    const add = (...names: string[]) =>
      addLocalFiles(
        names.map((name) => new File([name], name, { lastModified: 1 })),
        {},
      );
    async function present(name: string): Promise<void> {
      await vi.waitFor(() => expect(fileNameOf(sharedStore.get(selectedSourceAtom))).toBe(name));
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
