// @vitest-environment jsdom
import { afterEach, expect, it, vi } from "vitest";
import type { StreamEntry } from "../../realtime/events/streams";
import { sendPublisherHeartbeats } from "../../realtime/publisherHeartbeat";
import { connectWebSocket, disconnectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { meetingDamAssetIdAtom } from "../../stores/activityState";
import { userCell } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { ownSeat } from "../../streaming/seat/ownSeat";
import { isChoiceDueAtom, watermarkTextAtom } from "../../streaming/store/streamingState";
import { createOwnFileLink } from "./relinkOwnFile";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

vi.hoisted(() => {
  const stored = {
    roomId: "5",
    sources: [{ streamType: "dam", assetId: "film" }],
    connections: ["c0"],
    isChoiceDue: true,
  };
  sessionStorage.setItem("publisher-seat", JSON.stringify(stored));
  const watermark = { roomId: "5", text: "For Ann", positionX: 0.5, positionY: 0.5, size: "small" };
  localStorage.setItem("publisher-watermark", JSON.stringify(watermark));
});

afterEach(() => void vi.unstubAllGlobals());

const film = {
  roomId: "5",
  userId: "me",
  userName: "Me",
  streamType: "dam",
  damMetadata: { assetId: "film", damType: "box" },
} as StreamEntry;

it("leaves a film to the tab that this one was duplicated from, and takes it up once that tab has gone", async () => {
  const held = new Set<{ name: string }>();
  const locks = {
    async request(name: string, run: () => Promise<void>) {
      const lock = { name };
      held.add(lock);
      await run();
      held.delete(lock);
    },
    query: async () => ({ held: [...held] }),
  };
  vi.stubGlobal("navigator", { locks, userAgent: "" });
  sharedStore.set(userCell, { id: "me", email: "" });
  const endFirstTab = sendPublisherHeartbeats("5", () => {});
  const { follow } = createOwnFileLink();
  follow(film);
  await vi.waitFor(() => expect(sharedStore.get(meetingDamAssetIdAtom), "it is shown here too").toBe("film"));
  expect(ownSeat.record()).toBeNull();
  connectWebSocket("me");
  testSocket().open("c1");
  const hidden: unknown[] = [];
  testSocket().on("source-annotations-clear", (room) => hidden.push(room));
  endFirstTab();
  await vi.waitFor(() => expect(held.size).toBe(0));
  follow(film);
  await vi.waitFor(() => expect(ownSeat.record()?.roomId).toBe("5"));
  expect(sharedStore.get(watermarkTextAtom), "viewers still see it").toBe("For Ann");
  expect(sharedStore.get(isChoiceDueAtom), "another film was added before the reload").toBe(true);
  expect(hidden, "comments that were shared before the reload").toEqual([{ roomId: "5" }]);
  disconnectWebSocket();
});

it("ends what a crashed page sent live, unless another tab goes on with it", async () => {
  const stored = { roomId: "7", sources: [{ streamType: "webrtc" }], connections: ["c7"] };
  sessionStorage.setItem("publisher-seat", JSON.stringify(stored));
  vi.resetModules();
  const { meetingApi } = await import("../../api/meetingApi");
  const release = vi.spyOn(meetingApi, "releasePublisherSeat").mockResolvedValue(undefined);
  vi.spyOn(console, "warn").mockImplementation(() => {});
  let held = [{ name: "publisher-heartbeat:null:7:m" }];
  const query = vi.fn(async () => ({ held }));
  vi.stubGlobal("navigator", { locks: { query }, userAgent: "" });
  const { follow } = (await import("./relinkOwnFile")).createOwnFileLink();
  const share = { roomId: "7", userId: "me", userName: "Me", streamType: "webrtc" } as StreamEntry;
  follow(share);
  await new Promise((resolve) => setTimeout(resolve));
  expect(query).toHaveBeenCalled();
  expect(release).not.toHaveBeenCalled();
  held = [];
  follow(share);
  await vi.waitFor(() => expect(release).toHaveBeenCalledWith(false, "c7", "7"));
});
