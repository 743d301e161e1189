// @vitest-environment jsdom

import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { annotationsApi } from "../../api/annotationsApi";
import { damApi } from "../../api/damApi";
import { testRefusal } from "../../api/testRefusal";
import type { ControlResult } from "../../playback/sync/playbackRecordChannel";
import { deliver } from "../../realtime/hear";
import { connectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { heldRoomAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";
import { DamType } from "../../stores/vocabulary";
import { damTokenExpiryAtomFamily } from "../../streaming/store/damSessions";
import {
  setPresentedSource,
  setPublisherRoomId,
  setSelectedSource,
} from "../../streaming/store/presentationSetters";
import { toast } from "../../ui/toast";
import { type BufferedSelection, switchLiveSource } from "../files/switchLiveSource";
import { saveRequestedDrawings } from "./saveDrawings";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

let results: object[];
connectWebSocket("iris");
testSocket().on("annotation-writeback-result", (result) => results.push(result));
let stop: () => void;
let request: (
  annotationId: string,
  streamId?: string,
  imageDataUrl?: string,
  isGuest?: boolean,
  texts?: object[],
) => void;

function connect(): void {
  stop = saveRequestedDrawings();
  request = (annotationId, streamId = "7", imageDataUrl, isGuest = false, texts) =>
    deliver("annotation-writeback-request", {
      ...{ imageDataUrl, texts },
      ...{ annotationId, streamId, authorSocketId: "a", mediaTimeSec: 1, strokeCount: 0, strokes: [] },
      ...{ author: { name: "Mara", email: "mara@example.com", isGuest }, context: {} },
    });
}

beforeEach(() => {
  results = [];
  // A file that is presented from a channel still belongs to its tool.
  setPublisherRoomId("7", {
    type: "dam",
    damFile: {
      ...{ assetId: "mp-1", name: "Reel.mp4", damType: DamType.MEDIAPACKAGE },
      ...{ sourceDamType: DamType.FRAMEIO, sourceAssetId: "file-1" },
    },
  });
  connect();
});
afterEach(() => {
  stop();
  sharedStore.set(heldRoomAtom, null);
  setSelectedSource(null);
});

it("saves a drawing once, also when a new connection delivers it again", async () => {
  const post = vi
    .spyOn(annotationsApi, "postAnnotation")
    .mockResolvedValue({ noteUrl: "/note", attachmentUploaded: false });
  request("once");
  stop();
  connect();
  request("once");
  request("second");
  await vi.waitFor(() => expect(results).toMatchObject([{ ok: true, noteUrl: "/note" }, { ok: true }]));
  expect(post.mock.calls.map(([provider, fileId]) => [provider, fileId])).toEqual([
    ["frameio", "file-1"],
    ["frameio", "file-1"],
  ]);
});

it("saves with a new token when the old one has ended", async () => {
  vi.spyOn(annotationsApi, "postAnnotation")
    .mockRejectedValueOnce(testRefusal(401))
    .mockResolvedValue({ noteUrl: "/note", attachmentUploaded: true });
  vi.spyOn(damApi, "refreshToken").mockResolvedValue({ success: true, expiresAt: 123 });
  request("expired");
  await vi.waitFor(() => expect(results).toMatchObject([{ annotationId: "expired", ok: true }]));
  expect(sharedStore.get(damTokenExpiryAtomFamily(DamType.FRAMEIO))).toBe(123);
});

it("leaves out a broken image, and saves what comes right after a switch with the file before", async () => {
  const post = vi
    .spyOn(annotationsApi, "postAnnotation")
    .mockResolvedValue({ noteUrl: "/note", attachmentUploaded: false });
  request("before", "7", "data:image/jpeg;base64,A");
  await vi.waitFor(() => expect(results).toMatchObject([{ ok: true }]));
  expect(post.mock.lastCall?.at(-1)).toBeNull();
  setPresentedSource({
    type: "dam",
    damFile: { assetId: "file-2", name: "Next.mp4", damType: DamType.FRAMEIO },
  });
  request("during");
  await vi.waitFor(() => expect(results).toMatchObject([{ ok: true }, { ok: true }]));
  expect(post.mock.lastCall?.[1]).toBe("file-1");
});

it("saves nothing with the next file while the room may still show the one before", async () => {
  const post = vi
    .spyOn(annotationsApi, "postAnnotation")
    .mockResolvedValue({ noteUrl: "/note", attachmentUploaded: false });
  let nowMs = performance.now();
  vi.spyOn(performance, "now").mockImplementation(() => nowMs);
  let answer = (_result: ControlResult) => {};
  const control = () =>
    new Promise<ControlResult>((resolve) => {
      answer = resolve;
    });
  const channel = { control, get: () => null, sync: async () => null };
  const next: BufferedSelection = {
    type: "dam",
    damFile: { assetId: "file-2", name: "Next.mp4", damType: DamType.FRAMEIO },
  };

  const switched = switchLiveSource(channel, "7", next);
  nowMs += 10_000;
  request("while it switches");
  await vi.waitFor(() => expect(results).toMatchObject([{ ok: false }]));
  answer({ sent: true, ack: { ok: true } });
  await switched;
  nowMs += 10_000;
  request("on the next file");
  await vi.waitFor(() => expect(results).toMatchObject([{ ok: false }, { ok: true }]));
  expect(post.mock.calls.map(([, fileId]) => fileId)).toEqual(["file-2"]);
});

it("tells the author why a drawing wasn't saved", async () => {
  vi.spyOn(annotationsApi, "postAnnotation").mockRejectedValue(testRefusal(401));
  vi.spyOn(damApi, "refreshToken").mockRejectedValue(testRefusal(401));
  request("refused");
  request("late", "8");
  await vi.waitFor(() =>
    expect(results).toMatchObject([
      { ok: false, error: "Frame.io session expired — reconnect Frame.io." },
      { ok: false, error: "The presenter is no longer streaming this file." },
    ]),
  );
});

it("keeps the words that the tool has refused, and saves them with another press", async () => {
  const post = vi
    .spyOn(annotationsApi, "postAnnotation")
    .mockRejectedValueOnce(testRefusal(500))
    .mockResolvedValue({ noteUrl: "/note", attachmentUploaded: true });
  const tell = vi.spyOn(toast, "action").mockReturnValue(undefined);
  const text = { text: "Too dark", color: "#ffffff", x: 0, y: 0, size: 0.04 };
  request("refused once", "7", undefined, false, [text]);
  await vi.waitFor(() => expect(results).toMatchObject([{ ok: false }]));
  const notice = tell.mock.lastCall?.[1];
  expect(notice?.message).toMatch(/Mara @ 00:00:01\.000\n“Too dark”$/);
  notice?.actions[0]?.onClick();
  await vi.waitFor(() => expect(post).toHaveBeenCalledTimes(2));
  expect(post.mock.lastCall?.[2]).toHaveProperty("texts", [text]);
});

it("says in the tool that a guest has drawn, whose name and address nobody has checked", async () => {
  const post = vi
    .spyOn(annotationsApi, "postAnnotation")
    .mockResolvedValue({ noteUrl: "/note", attachmentUploaded: true });
  request("by-guest", "7", undefined, true);
  await vi.waitFor(() => expect(post).toHaveBeenCalled());
  expect(post.mock.lastCall?.[2]).toHaveProperty("author", { name: "Mara (guest)", isGuest: true });
});
