// @vitest-environment jsdom
import Hls, { type ErrorData } from "hls.js";
import { act, useRef } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, it, onTestFinished, vi } from "vitest";
import { damApi } from "../../../api/damApi";
import type { FeatureDefaults } from "../../../api/workspacesApi";
import { latestFilmAtom } from "../../../playback/publisher/presentedFilm";
import { testRecord } from "../../../playback/sync/testing/records";
import { applyFeatureDefaults } from "../../../policy/securityState";
import { connectWebSocket } from "../../../realtime/socket";
import { testSocket } from "../../../realtime/testSocket";
import { heldRoomAtom } from "../../../stores/activityState";
import { type SelectedSource, selectedSourceAtom } from "../../../stores/selectedSource";
import { sharedStore } from "../../../stores/sharedStore";
import { type UploadQueueItem, uploadQueueAtom } from "../../../stores/uploadQueueState";
import { PlaybackMode } from "../../../stores/vocabulary";
import { takeStartProtection } from "../../../streaming/protectionBlock";
import { isStoppedByHandAtom, playbackStateAtom } from "../../../streaming/store/streamingState";
import type { PreviewSource } from "../previewSource";
import { useBufferedPreview } from "./useBufferedPreview";

vi.mock("socket.io-client", () => import("../../../realtime/testSocket"));

const FILE: SelectedSource = { type: "dam", damFile: { assetId: "a", name: "a.mp4", damType: "local" } };

let saysProtected: boolean | undefined;

let hasVideo: boolean | undefined;
let overlay: PreviewSource["overlay"] | undefined;

function Preview() {
  const videoRef = useRef<HTMLVideoElement>(null);
  const preview = useBufferedPreview(videoRef);
  saysProtected = preview?.replacement !== undefined;
  hasVideo = preview?.hasVideo;
  overlay = preview?.overlay;
  return <video ref={videoRef} muted />;
}

afterEach(() => {
  sharedStore.set(heldRoomAtom, null);
  sharedStore.set(selectedSourceAtom, null);
  applyFeatureDefaults(undefined);
  vi.unstubAllGlobals();
});

type Drm = FeatureDefaults["drmDefault"];

it.each<[atStart: Drm, next: Drm, isProtected: boolean, channelAtStart?: string]>([
  ["off", "software", false],
  ["software", "off", true],
  ["off", "off", true, "mp-drm-channel"],
])(
  "shows a live file as it started, with DRM %s, after DRM was set to %s",
  (atStart, next, isProtected, channel) => {
    vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
    vi.spyOn(damApi, "getPreviewUrl").mockReturnValue(new Promise(() => {}));
    sharedStore.set(selectedSourceAtom, FILE);
    applyFeatureDefaults({ drmDefault: atStart });
    takeStartProtection(channel)();
    sharedStore.set(heldRoomAtom, { roomId: "1", pipeline: "buffered", source: FILE });
    const root = createRoot(document.createElement("div"));
    act(() => root.render(<Preview />));
    act(() => applyFeatureDefaults({ drmDefault: next }));
    expect(saysProtected).toBe(isProtected);
    act(() => sharedStore.set(heldRoomAtom, null));
    expect(saysProtected).toBe(!isProtected);
    act(() => root.unmount());
  },
);

it("plays a film that was uploaded without DRM before DRM was turned on", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.spyOn(damApi, "getPreviewUrl").mockReturnValue(new Promise(() => {}));
  sharedStore.set(uploadQueueAtom, [{ id: "a", status: "completed", useDrm: false } as UploadQueueItem]);
  sharedStore.set(selectedSourceAtom, FILE);
  applyFeatureDefaults({ drmDefault: "software" });
  const root = createRoot(document.createElement("div"));
  act(() => root.render(<Preview />));
  expect(saysProtected).toBe(false);
  act(() => root.unmount());
  sharedStore.set(uploadQueueAtom, []);
});

it.each<[rule: string, drm: Drm, isStopped: boolean, isLooping: boolean]>([
  ["keeps the room's loop and position for the next start after a loss", "off", false, true],
  ["keeps those of a protected film, too, which has no preview", "software", false, true],
  ["drops them after a stop", "off", true, false],
])("%s", async (_rule, drmDefault, isStopped, isLooping) => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const stream = { url: "/a.mp4", mode: PlaybackMode.DIRECT, cookieExpiresAt: null, resourcePath: null };
  vi.spyOn(damApi, "getPreviewUrl").mockResolvedValue(stream);
  sharedStore.set(selectedSourceAtom, FILE);
  applyFeatureDefaults({ drmDefault });
  takeStartProtection()();
  sharedStore.set(heldRoomAtom, { roomId: "1", pipeline: "buffered", source: FILE });
  const page = document.createElement("div");
  const root = createRoot(page);
  act(() => root.render(<Preview />));
  await vi.waitFor(async () => {
    await act(async () => {});
    expect(hasVideo).toBe(drmDefault === "off");
  });
  sharedStore.set(latestFilmAtom, testRecord({ roomId: "1", loop: true, state: "paused", anchorPos: 7 }));
  sharedStore.set(isStoppedByHandAtom, isStopped);
  act(() => sharedStore.set(heldRoomAtom, null));
  expect(sharedStore.get(playbackStateAtom)).toMatchObject({ isLooping, currentTime: isStopped ? 0 : 7 });
  act(() => root.unmount());
});

it("tries a preview that has given up again after each outage, from where it stood", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  vi.spyOn(console, "error").mockReturnValue();
  vi.spyOn(Hls, "isSupported").mockReturnValue(true);
  vi.spyOn(Hls.prototype, "attachMedia").mockReturnValue();
  const load = vi.spyOn(Hls.prototype, "loadSource").mockReturnValue();
  const stream = { url: "/a.m3u8", mode: PlaybackMode.REMUX, cookieExpiresAt: null, resourcePath: null };
  vi.spyOn(damApi, "getPreviewUrl").mockResolvedValue(stream);
  const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
  const player = () => load.mock.contexts.at(-1) as Hls;
  const fail = () =>
    act(async () => {
      const error = { fatal: true, type: Hls.ErrorTypes.OTHER_ERROR } as ErrorData;
      player().emit(Hls.Events.ERROR, Hls.Events.ERROR, error);
    });
  const comeBack = async (connection: string) => {
    testSocket().open(connection);
    await pass(2000);
  };
  connectWebSocket("u");
  testSocket().open("1");
  sharedStore.set(selectedSourceAtom, FILE);
  const page = document.createElement("div");
  const root = createRoot(page);
  act(() => root.render(<Preview />));
  const video = page.querySelector("video") as HTMLVideoElement;
  await vi.waitFor(async () => {
    await pass(0);
    expect(load).toHaveBeenCalledOnce();
  });

  video.currentTime = 42;
  await fail();
  expect(overlay).toMatchObject({ kind: "error" });
  // Without a player, the element is empty.
  video.currentTime = 0;
  await comeBack("2");
  await fail();
  await comeBack("3");
  expect([load.mock.calls.length, player().config.startPosition]).toEqual([3, 42]);
  expect(overlay).toMatchObject({ kind: "error" });
  // It is loading again.
  await pass(4000);
  expect(overlay).not.toMatchObject({ kind: "error" });
  act(() => root.unmount());
});
