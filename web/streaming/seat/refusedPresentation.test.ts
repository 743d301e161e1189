// @vitest-environment jsdom
import { afterEach, expect, it, vi } from "vitest";
import { userCell } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { toast } from "../../ui/toast";
import type { MeetingWithRole } from "../store/openMeetings";
import { streamingStoreActions } from "../store/streamingStoreActions";
import { ownSeat } from "./ownSeat";
import { takeStreamBlocked } from "./refusedPresentation";

vi.mock("../../realtime/socket", async (original) => ({
  ...(await original<object>()),
  connectedSocket: () => ({}),
}));

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const OWN: MeetingWithRole = { meetingId: "own", canPresent: true };
const REFUSING: MeetingWithRole = { meetingId: "client", permissionRole: "viewer", canPresent: false };
/** From a service that doesn't say more. */
const UNKNOWN: MeetingWithRole = { meetingId: "client", permissionRole: "viewer" };

it.each<[what: string, meetings: MeetingWithRole[], isTold: boolean, hasEnded: boolean]>([
  ["the presenter only watches there, and presents in another", [OWN, REFUSING], false, false],
  ["no open meeting may see it", [REFUSING], true, true],
  ["another may, as far as is known", [REFUSING, { ...UNKNOWN, meetingId: "b" }], true, false],
])("ends a refused presentation that nobody can see: %s", (_what, meetings, isTold, hasEnded) => {
  vi.useFakeTimers();
  const error = vi.spyOn(toast, "error").mockReturnValue(undefined as never);
  vi.spyOn(ownSeat, "record").mockReturnValue({ roomId: "7" } as never);
  const giveUp = vi.spyOn(ownSeat, "giveUp").mockReturnValue();
  sharedStore.set(userCell, { id: "me", email: "me@example.com" });

  streamingStoreActions.setMeetingWithRoles(meetings);
  takeStreamBlocked({ publisherId: "me" });
  vi.runAllTimers();
  expect(error.mock.calls.length > 0).toBe(isTold);
  expect(giveUp.mock.calls).toEqual(hasEnded ? [["not_allowed"]] : []);
});
