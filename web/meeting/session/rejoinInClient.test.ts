// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import type { StreamEntry } from "../../realtime/events/streams";
import { userCell } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

const film = {
  ...{ roomId: "5", userId: "me", userName: "Me", streamType: "dam", drmEnabled: true },
  damMetadata: { assetId: "film", damType: "box" },
} as StreamEntry;

it.each([true, false])("ends a film only in the client's next meeting; new tab: %s", async (isNewTab) => {
  const locks = { request: async () => {}, query: async () => ({ held: [] }) };
  vi.stubGlobal("navigator", { locks, userAgent: "", platform: "" });
  /** The client opens the app anew. Returns the room whose seat this page takes up. */
  async function join(meeting: string, isEmpty = true) {
    if (isEmpty) sessionStorage.clear();
    window.history.replaceState(null, "", `/zoom/meeting/${meeting}`);
    vi.resetModules();
    const { ownSeat } = await import("../../streaming/seat/ownSeat");
    const { createOwnFileLink } = await import("../streams/relinkOwnFile");
    return { ownSeat, follow: createOwnFileLink().follow };
  }
  sharedStore.set(userCell, { id: "me", email: "" });
  const seat = { roomId: "5", sources: [{ streamType: "dam", assetId: "film" }], connections: ["c0"] };
  localStorage.setItem("publisher-seat-in-client", JSON.stringify({ ...seat, path: "/zoom/meeting/a" }));
  const watermark = { roomId: "5", text: "For Ann", positionX: 0.5, positionY: 0.5, size: "small" };
  localStorage.setItem("publisher-watermark", JSON.stringify(watermark));

  const same = await join("a");
  same.follow(film);
  await vi.waitFor(() => expect(same.ownSeat.record()?.roomId).toBe("5"));
  expect(localStorage.getItem("publisher-seat-in-client")).toContain('"/zoom/meeting/a"');
  const store = await import("../../stores/sharedStore");
  const { watermarkTextAtom } = await import("../../streaming/store/streamingState");
  const { isPresentedWithDrmAtom } = await import("../../streaming/protectionBlock");
  expect(store.sharedStore.get(watermarkTextAtom), "the next film bears it, too").toBe("For Ann");
  expect(store.sharedStore.get(isPresentedWithDrmAtom)).toBe(true);

  const next = await join("b", isNewTab);
  const { meetingApi } = await import("../../api/meetingApi");
  const { connectedMeetingId } = await import("../../realtime/socket");
  const release = vi
    .spyOn(meetingApi, "releasePublisherSeat")
    .mockImplementation(async () => expect(connectedMeetingId(), "nobody there may see it").toBeUndefined());
  const identity = await import("../../stores/identityState");
  (await import("../../stores/sharedStore")).sharedStore.set(identity.userCell, { id: "me", email: "" });
  const { enterMeeting } = await import("./enterMeeting");
  await enterMeeting("b");
  expect(release).toHaveBeenCalledWith(false, "c0", "5");
  expect(connectedMeetingId()).toBe("b");
  expect([next.ownSeat.record(), next.ownSeat.hasLeftover()]).toEqual([null, false]);
});
