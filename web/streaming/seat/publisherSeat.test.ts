// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import type { PublisherSeat } from "../../api/meetingApi";
import { connectedMeetingId, disconnectWebSocket, ensureWebSocket } from "../../realtime/socket";
import { ownPresentationAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { DialogKind, dialogRegistryAtom, dialogs } from "../../ui/dialogs";
import { isStartDeclined } from "../streamingErrors";
import { startPage } from "./askAtStart";
import { createSeatLock } from "./lockPublisherSeat";
import { createPublisherSeat } from "./publisherSeat";
import { createTestSeat } from "./testSeat";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

const silent = { sendWatermark() {}, warn() {}, showError() {}, tellSeatKept() {}, askToSignIn() {} };
const request = { streamType: "webrtc", forensicWatermarkEnabled: false } as const;

test("a start right after a stop keeps its seat, even if the stopped one was still requesting its own", async () => {
  vi.useFakeTimers();
  const slowFirst = [500, 0];
  let rooms = 0;
  let takenRoom: string | null = null;
  const seat = createPublisherSeat({
    held: createTestSeat({
      lockSeat: createSeatLock({
        async lock() {
          const room = ++rooms;
          await new Promise((resolve) => setTimeout(resolve, slowFirst.shift()));
          takenRoom = String(room);
          return { video_room_id: room } as PublisherSeat;
        },
        confirm: () => () => {},
      }),
      async releaseSeat(roomId) {
        if (takenRoom === roomId) takenRoom = null;
      },
    }),
    ...silent,
  });
  const live: string[] = [];
  const start = (signal: AbortSignal) =>
    seat.startConnection(
      { pipeline: "engine", option: "screen-webrtc", request, goLive: (room) => void live.push(room) },
      signal,
    );
  const stopped = new AbortController();
  const first = start(stopped.signal).catch((error: Error) => error.name);
  await vi.advanceTimersByTimeAsync(100);
  stopped.abort();
  const second = start(new AbortController().signal);
  await vi.advanceTimersByTimeAsync(5_000);
  await second;
  expect(await first).toBe("AbortError");
  expect([takenRoom]).toEqual(live);
  vi.useRealTimers();
});

test.each([
  ["a meeting's page", { meetingId: "launch" }, connectedMeetingId],
  ["a meeting's detached window", undefined, (): string => "launch"],
])(
  "%s asks before the first picture if another meeting would see it, too",
  async (_page, query, meetingId) => {
    vi.spyOn(startPage, "meetingId").mockImplementation(meetingId);
    const meetings = ["launch", "dailies", "closed"].map((meetingId) => ({
      meetingId,
      canPresent: meetingId !== "closed",
    }));
    const releaseSeat = vi.fn(async () => {});
    const seat = createPublisherSeat({
      held: createTestSeat({
        lockSeat: async () => ({ video_room_id: 1, meetingWithRoles: meetings }) as unknown as PublisherSeat,
        releaseSeat,
      }),
      ...silent,
    });
    disconnectWebSocket();
    ensureWebSocket("me", query);
    const goLive = vi.fn();
    const start = () =>
      seat.startConnection(
        { pipeline: "browser", option: "screen-webrtc", request, goLive },
        new AbortController().signal,
      );
    const question = () =>
      vi.waitFor(() => sharedStore.get(dialogRegistryAtom).confirm ?? Promise.reject(new Error("not asked")));

    const declined = start().catch(isStartDeclined);
    const asked = await question();
    expect(asked.body).toMatch(/^“dailies” is still open in another tab, and would see this, too/);
    asked.onCancel?.();
    expect(await declined).toBe(true);
    expect(goLive).not.toHaveBeenCalled();
    expect(releaseSeat).toHaveBeenCalled();

    dialogs.close(DialogKind.Confirm);
    const agreed = start();
    void (await question()).onConfirm();
    await agreed;
    expect(goLive).toHaveBeenCalledTimes(1);
    // What is live is seen there already.
    await start();
    expect(goLive).toHaveBeenCalledTimes(2);
    await seat.giveBack("1", () => {});
    const isReplacing = vi.spyOn(startPage, "isReplacing").mockReturnValue(true);
    await start();
    expect(goLive).toHaveBeenCalledTimes(3);
    isReplacing.mockRestore();
  },
);

test("asks once before a film that was uploaded with DRM goes out without it", async () => {
  const lockSeat = vi.fn(
    async () => ({ video_room_id: 1, meetingWithRoles: [] }) as unknown as PublisherSeat,
  );
  const seat = createPublisherSeat({ held: createTestSeat({ lockSeat }), ...silent });
  const damFile = { assetId: "reel", name: "reel.mov", damType: "local", drmProtected: true } as const;
  const start = () =>
    seat.startConnection(
      { pipeline: "buffered", option: "file-s3", request, source: { type: "dam", damFile }, goLive() {} },
      new AbortController().signal,
    );
  dialogs.close(DialogKind.Confirm);
  const started = start();
  const question = await vi.waitFor(
    () => sharedStore.get(dialogRegistryAtom).confirm ?? Promise.reject(new Error("not asked")),
  );
  expect([question.body, lockSeat.mock.calls.length]).toEqual([
    "“reel.mov” was uploaded with DRM. Here, DRM is off.",
    0,
  ]);
  void question.onConfirm();
  await started;
  await start();
  expect(lockSeat).toHaveBeenCalledTimes(2);
});

test.each([
  ["DRM", { isDrm: true }],
  ["the forensic watermark", { isForensic: true }],
])("asks before a film takes the place of another device's one without %s", async (lost, protection) => {
  const lockSeat = vi.fn(
    async () => ({ video_room_id: 1, meetingWithRoles: [] }) as unknown as PublisherSeat,
  );
  const seat = createPublisherSeat({ held: createTestSeat({ lockSeat }), ...silent });
  sharedStore.set(ownPresentationAtom, { roomId: "7", ...protection });
  const start = (drmEnabled: boolean) =>
    seat.startConnection(
      { pipeline: "buffered", option: "file-s3", request: { ...request, drmEnabled }, goLive() {} },
      new AbortController().signal,
    );
  dialogs.close(DialogKind.Confirm);
  const declined = start(false).catch(isStartDeclined);
  await vi.waitFor(() =>
    expect(sharedStore.get(dialogRegistryAtom).confirm?.title).toBe(`Start without ${lost}?`),
  );
  sharedStore.get(dialogRegistryAtom).confirm?.onCancel?.();
  expect(await declined).toBe(true);
  expect(lockSeat).not.toHaveBeenCalled();
  await start(true);
  expect(lockSeat).toHaveBeenCalledOnce();
  sharedStore.set(ownPresentationAtom, undefined);
});
