// @vitest-environment jsdom
import { createRoot } from "react-dom/client";
import { afterEach, expect, it, vi } from "vitest";
import { DAMClient } from "../../../playback/sync/damClient";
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
