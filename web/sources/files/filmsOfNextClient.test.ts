// @vitest-environment jsdom
import { createElement } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { mediaPackageApi } from "../../api/mediaPackageApi";
import { mediaPackageChannelCountAtom } from "../../ingest/channel/queue/mediaPackageState";
import { areBufferModesKnownAtom, userFileBufferModeAtom } from "../../policy/bufferState";
import { connectWebSocket, disconnectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { presentedSourceAtom } from "../../stores/presentation";
import { fileNameOf, selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { mediaPackageQueueAtom, uploadQueueAtom } from "../../stores/uploadQueueState";
import { deselectSource, offerSource, switchInRoom } from "../../streaming/sources";
import { setSelectedSource } from "../../streaming/store/presentationSetters";
import { lastPresentedAtAtom } from "../../streaming/store/recentPresenter";
import { streaming } from "../../streaming/streaming";
import { createTestStreaming } from "../../streaming/testStreaming";
import { addLocalFiles, useLocalFileSelect } from "./useLocalFileSelect";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));
vi.mock("../../ingest/channel/queue/processQueue", () => ({
  processQueue() {},
  refuseUnusable: async () => false,
}));
vi.mock("../../media/thumbnails/poster", () => ({ extractPoster: async () => undefined }));
vi.mock("../../streaming/streaming", () => ({ streaming: {} }));

const filesOf = (names: string[]) => names.map((name) => new File([name], name, { lastModified: 1 }));
const drop = (...names: string[]) => addLocalFiles(filesOf(names));

let openFilePicker = async () => {};
function Page() {
  ({ openFilePicker } = useLocalFileSelect());
  return null;
}

function pick(...names: string[]): Promise<void> {
  vi.spyOn(HTMLInputElement.prototype, "click").mockImplementation(function (this: HTMLInputElement) {
    Object.defineProperty(this, "files", { value: filesOf(names) });
    this.dispatchEvent(new Event("change"));
  });
  flushSync(() => createRoot(document.createElement("div")).render(createElement(Page)));
  return openFilePicker();
}
/** What somebody does next has another time. */
const aMoment = () => new Promise((resolve) => setTimeout(resolve, 2));
const selected = () => fileNameOf(sharedStore.get(selectedSourceAtom));

function openPage(mode: "manual" | "s3" | "mediapackage") {
  const presenting = createTestStreaming();
  void Object.assign(streaming, presenting);
  vi.stubGlobal("desktopAPI", { getPathForFile: ({ name }: File) => `/films/${name}` });
  sharedStore.set(areBufferModesKnownAtom, true);
  sharedStore.set(userFileBufferModeAtom, mode);
  sharedStore.set(mediaPackageQueueAtom, []);
  sharedStore.set(uploadQueueAtom, []);
  sharedStore.set(mediaPackageChannelCountAtom, null);
  return presenting;
}

it.each(["manual", "s3", "mediapackage"] as const)(
  "presents nothing that the last client has seen before the presenter has chosen again (%s)",
  async (mode) => {
    const presenting = openPage(mode);
    vi.spyOn(mediaPackageApi, "claimChannel").mockImplementation(async ({ fileName }) => ({
      channelId: `${fileName}`,
    }));
    async function present(name: string): Promise<void> {
      await vi.waitFor(() => expect(selected()).toBe(name));
      await presenting.toggleStreaming();
      await pick(name);
      await presenting.toggleStreaming();
      expect(selected(), "nothing else was added").toBe(name);
      await presenting.toggleStreaming();
      // The film on air lies in the same folder.
      await pick(name, "added while live.mov");
      await aMoment();
      expect(fileNameOf(sharedStore.get(presentedSourceAtom))).toBe(name);
      await presenting.toggleStreaming();
      await vi.waitFor(() => expect(selected()).toBeNull());
    }

    await drop("former.mov");
    await present("former.mov");
    await drop("next 1.mov", "next 2.mov");
    await present("next 1.mov");
    // They are listed already.
    await drop("next 2.mov", "former.mov");
    await present("next 2.mov");
  },
);

it.each([
  ["confirm", "own.mov"],
  ["refuse", null],
] as const)(
  "keeps what was on air selected if viewers were shown what was added last (%s)",
  async (answer, kept) => {
    const presenting = openPage("s3");
    await pick("own.mov");
    await presenting.toggleStreaming();
    await pick("new cut.mov");
    const film = (name: string) => {
      const { id = "" } = sharedStore.get(uploadQueueAtom).find(({ fileName }) => fileName === name) ?? {};
      return { type: "dam", damFile: { assetId: id, name, damType: "local" } } as const;
    };
    switchInRoom(film("new cut.mov"))[answer]();
    switchInRoom(film("own.mov")).confirm();
    await presenting.toggleStreaming();
    expect(selected()).toBe(kept);
  },
);

it("presents what was chosen for the next start, whatever is picked for later", async () => {
  const presenting = openPage("s3");
  await pick("today.mov");
  await vi.waitFor(() => expect(selected()).toBe("today.mov"));
  await pick("tomorrow.mov");
  expect(selected()).toBe("today.mov");
  const addedBefore = Date.now() - 1;
  await presenting.toggleStreaming();
  await presenting.toggleStreaming();
  expect(presenting.isNextStartOpen(addedBefore), "it would take the place in a break").toBe(false);
  // A choice that is refused leaves the former film selected.
  await presenting.selectSource({ type: "file", filePath: "/films/notes.txt" });
  await pick("next client.mov");
  await vi.waitFor(() => expect(selected()).toBe("next client.mov"));
  deselectSource(() => true);
  await pick("another.mov");
  await vi.waitFor(() => expect(selected()).toBe("another.mov"));
});

it("keeps a film through a lost connection, but not for the client after that", async () => {
  const presenting = openPage("s3");
  await pick("own.mov");
  await presenting.toggleStreaming();
  await pick("next client.mov");
  await presenting.stopStreaming("connection-lost");
  expect(selected()).toBe("own.mov");
  await presenting.toggleStreaming();
  await presenting.toggleStreaming();
  expect(selected()).toBeNull();
  // What has become presentable meanwhile isn't chosen either.
  expect(offerSource({ type: "window", windowId: 7 })).toBe(false);
});

type Presenting = ReturnType<typeof openPage>;
const AN_HOUR = 3_600_000;

it.each<[why: string, end: (presenting: Presenting) => unknown]>([
  ["everybody has left", ({ end }) => end({ how: "refused", reason: "audience_gone" })],
  [
    "it was lost long ago, as by a computer that has slept",
    ({ stopStreaming }) => {
      sharedStore.set(lastPresentedAtAtom, Date.now() - AN_HOUR);
      return stopStreaming("connection-lost");
    },
  ],
  [
    "it was lost just before a long sleep",
    async ({ stopStreaming }) => {
      await stopStreaming("connection-lost");
      await vi.advanceTimersByTimeAsync(0);
      sharedStore.set(lastPresentedAtAtom, Date.now() - AN_HOUR);
      connectWebSocket("iris");
      testSocket().open("1");
      disconnectWebSocket();
    },
  ],
  [
    "nobody has started it again",
    async ({ stopStreaming }) => {
      await stopStreaming("connection-lost");
      await vi.advanceTimersByTimeAsync(600_000);
    },
  ],
])("leaves nothing selected for the next client when %s", async (_why, end) => {
  const presenting = openPage("s3");
  await pick("own.mov");
  await presenting.toggleStreaming();
  await pick("next client.mov");
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  await end(presenting);
  vi.useRealTimers();
  await vi.waitFor(() => expect(selected()).toBeNull());
  sharedStore.set(lastPresentedAtAtom, Infinity);
});

it("keeps a film that was dropped twice for the next start", async () => {
  void openPage("manual");
  await drop("today.mov");
  await vi.waitFor(() => expect(selected()).toBe("today.mov"));
  await drop("today.mov");
  await aMoment();
  await pick("tomorrow.mov");
  expect(selected()).toBe("today.mov");
});

it("selects the film that was added last, whichever has its channel first", async () => {
  void openPage("mediapackage");
  const claims = new Map<string | undefined, () => void>();
  vi.spyOn(mediaPackageApi, "claimChannel").mockImplementation(({ fileName }) => {
    return new Promise((resolve) => claims.set(fileName, () => resolve({ channelId: `${fileName}` })));
  });
  for (const name of ["former.mov", "next.mov"]) {
    await drop(name);
    await vi.waitFor(() => expect(claims.has(name)).toBe(true));
  }
  claims.get("former.mov")?.();
  await vi.waitFor(() =>
    expect(sharedStore.get(mediaPackageQueueAtom).map(({ status }) => status)).toContain("queued"),
  );
  await aMoment();
  expect(selected()).toBeNull();
  claims.get("next.mov")?.();
  await vi.waitFor(() => expect(selected()).toBe("next.mov"));
});

it("selects a film that waits for its channel, whatever the engine still holds", async () => {
  void openPage("mediapackage");
  let claim = () => {};
  vi.spyOn(mediaPackageApi, "claimChannel").mockImplementation(() => {
    return new Promise((resolve) => {
      claim = () => resolve({ channelId: "next" });
    });
  });
  await drop("next.mov");
  await vi.waitFor(() => expect(mediaPackageApi.claimChannel).toHaveBeenCalled());
  // The engine sent its status before it was told to close that.
  setSelectedSource({ type: "file", filePath: "/films/former.mov" });
  claim();
  await vi.waitFor(() => expect(selected()).toBe("next.mov"));
});
