// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, it, vi } from "vitest";
import { DAMClient } from "../../../playback/sync/damClient";
import { damPlaybackStateAtom } from "../../../playback/sync/playbackState";
import { EMPTY_STAGE, stageRoomAtom } from "../../../stores/meetingRoomState";
import { sharedStore } from "../../../stores/sharedStore";
import { PlaybackMode } from "../../../stores/vocabulary";
import { useFileSource } from "./useFileSource";

const player = vi.hoisted(() => ({ showFrame: undefined as (() => void) | undefined }));
vi.mock("../../buffered/loadPlayer", () => ({
  loadPlayer: async () => ({
    DAMVideoPlayer({ onVideoHasData }: { onVideoHasData(): void }) {
      player.showFrame = onVideoHasData;
      return null;
    },
  }),
}));
afterEach(() => void vi.restoreAllMocks());

const stream = { roomId: "1", userId: "ann", userName: "Ann", streamType: "dam" } as const;
const videoRef = { current: null };
const signedUrls = (signature: string) => {
  const url = `/a.mp4?signature=${signature}`;
  return { high: url, low: url };
};

function Stage({ client }: { client: DAMClient | null }) {
  const view = { meetingId: "m", videoRef, isMuted: true, showOverlay: false };
  const source = useFileSource({ ...view, client, stream });
  return (
    <>
      {source.notice || (source.hasPicture ? "picture" : "loading")}
      {source.isPerhapsOver && "perhaps over"}
      {source.view}
    </>
  );
}

it("a new signature takes a new element where that loads the file itself, which starts without a picture", async () => {
  vi.spyOn(navigator, "userAgent", "get").mockReturnValue("Chrome/140");
  const client = new DAMClient({
    roomId: "1",
    assetId: "a",
    mode: PlaybackMode.DIRECT,
    manifestUrls: signedUrls("old"),
  });
  const host = document.createElement("div");
  const root = createRoot(host);
  root.render(<Stage client={client} />);
  await vi.waitFor(() => expect(player.showFrame).toBeDefined());
  player.showFrame?.();
  await vi.waitFor(() => expect(host.textContent).toBe("picture"));
  client.updateStream({ manifestUrls: signedUrls("fresh") });
  await vi.waitFor(() => expect(host.textContent).toBe("loading"));
  root.unmount();
});

it("says when the presentation can't be reached", async () => {
  sharedStore.set(stageRoomAtom, {
    ...EMPTY_STAGE,
    list: [{ roomId: "1", presenterId: "ann" }],
    shown: { presenterId: "ann", why: "pinned" },
    dead: ["ann"],
  });
  const host = document.createElement("div");
  const root = createRoot(host);
  root.render(<Stage client={null} />);
  await vi.waitFor(() => expect(host.textContent).toContain("This presentation can't be reached"));
  root.unmount();
  sharedStore.set(stageRoomAtom, EMPTY_STAGE);
});

const STATE = {
  roomId: "1",
  isBuffering: false,
  isSeekLoading: false,
  ingestPending: false,
  controlsDisabled: false,
};
const PAUSED = { ...STATE, isPlaying: false, isLooping: false };
const PLAYING = { ...STATE, isPlaying: true, isLooping: false };
const LOOPING = { ...PLAYING, isLooping: true };

it.each([
  ["a paused film stays through a short outage", PAUSED, 0, 10_000, 100_000, false],
  ["a paused film is covered in a long one, as it may be over", PAUSED, 0, 10_000, 130_000, true],
  ["a paused film is covered soon on a computer that has slept", PAUSED, 3_600_000, 10_000, 1_000, true],
  ["and not when its connection has held since", PAUSED, 3_600_000, 140_000, 100_000, false],
  ["a film that loops would go on for ever", LOOPING, 0, 10_000, 130_000, true],
  ["a film that plays ends with its buffer", PLAYING, 0, 10_000, 130_000, false],
])("%s", async (_rule, playback, sleptMs, heldForMs, lostForMs, isCovered) => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const setCurrent = (isCurrent: boolean) =>
    act(async () => sharedStore.set(stageRoomAtom, { ...EMPTY_STAGE, isCurrent }));
  const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
  sharedStore.set(damPlaybackStateAtom, playback);
  const client = new DAMClient({ roomId: "1", assetId: "a" });
  const host = document.createElement("div");
  const root = createRoot(host);
  await setCurrent(true);
  await act(async () => root.render(<Stage client={client} />));
  const isOver = () => host.textContent?.includes("perhaps over");
  await pass(300_000);
  vi.setSystemTime(Date.now() + sleptMs);
  await pass(heldForMs);
  expect(isOver()).toBe(false);
  await setCurrent(false);
  await pass(lostForMs);
  expect(isOver()).toBe(isCovered);
  await setCurrent(true);
  expect(isOver()).toBe(false);
  await act(async () => root.unmount());
  vi.useRealTimers();
  vi.unstubAllGlobals();
});
