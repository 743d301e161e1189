import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { awaitingParticipantsActions, awaitingParticipantsAtom } from "../../hosts/awaitingParticipants";
import { userCell } from "../../stores/identityState";
import { meetingPermissionsAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { permissionSetters } from "../state/permissionSetters";
import {
  participantsPanelOpenAtom,
  participantsStore,
  participantTotalsAtom,
  viewersAtom,
} from "./participantsState";
import { createParticipantsSync } from "./participantsSync";

const ME = { id: "me", name: "Me", email: "me@example.com" };
const rights = (role: string, ...granted: string[]) => ({
  permissionRole: role as "admin" | "viewer",
  canPresent: granted.includes("present"),
  canPinStream: granted.includes("pin"),
  canDraw: granted.includes("draw"),
});

function startSync({ role = "viewer" as "admin" | "viewer", isPanelOpen = false } = {}) {
  permissionSetters.setRole(role);
  sharedStore.set(participantsPanelOpenAtom, isPanelOpen);
  const told: string[] = [];
  const getParticipants = vi.fn();
  const readOwnPermissions = vi.fn(async () => rights("viewer", "draw"));
  const sync = createParticipantsSync({
    getParticipants,
    readOwnPermissions,
    notify: (text) => void told.push(text),
    onPromoted: () => void told.push("promoted"),
    stopPresenting: () => void told.push("presentation stopped"),
    random: () => 0.5,
  });
  const update = (role: string, ...granted: string[]) =>
    sync.takePermissions({ viewers: [{ id: ME.id, ...rights(role, ...granted) }] });
  return { ...sync, told, getParticipants, readOwnPermissions, update };
}

beforeEach(() => {
  vi.useFakeTimers();
  sharedStore.set(userCell, ME);
  participantsStore.clearParticipants();
  awaitingParticipantsActions.setAwaitingParticipants([]);
});
afterEach(() => vi.useRealTimers());

test("adds and removes the people that a small meeting names, and no longer awaits them", () => {
  const { takeBatch } = startSync();
  awaitingParticipantsActions.setAwaitingParticipants([{ participantUUID: "z1", screenName: "Ann" }]);
  participantsStore.updateTotal({ awaiting: 1 });

  takeBatch({
    joined: [{ id: "ann", name: "Ann", platformUserId: "z1" }, { id: "ben", name: "Ben" }, ME],
    left: [],
  });
  takeBatch({ left: [{ participantId: "ben" }, { participantId: ME.id }] });

  expect([...sharedStore.get(viewersAtom).keys()]).toEqual(["ann"]);
  expect(sharedStore.get(participantTotalsAtom)).toMatchObject({ viewer: 1, awaiting: 0 });
  expect(sharedStore.get(awaitingParticipantsAtom)).toEqual([]);
});

test("a large meeting only counts; the open panel reads the list again, at most every 4 s", () => {
  const closed = startSync();
  closed.takeBatch({ count: 40, awaitingCount: 2, changed: true });
  expect(sharedStore.get(participantTotalsAtom)).toMatchObject({ viewer: 40, awaiting: 2 });
  vi.runAllTimers();
  expect(closed.getParticipants).not.toHaveBeenCalled();

  const { takeBatch, getParticipants } = startSync({ isPanelOpen: true });
  takeBatch({ changed: true });
  takeBatch({ changed: true });
  vi.advanceTimersByTime(1000);
  expect(getParticipants).toHaveBeenCalledTimes(1);
  takeBatch({ changed: true });
  vi.advanceTimersByTime(4999);
  expect(getParticipants).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(1);
  expect(getParticipants).toHaveBeenCalledTimes(2);
});

test.each([
  [30, { limit: 30, isRefresh: false }],
  [60, { limit: 50, isRefresh: true }],
])("of %i held people, only those beyond the page are kept when the list is read again", (held, request) => {
  const { takeBatch, getParticipants } = startSync({ isPanelOpen: true });
  const people = Array.from({ length: held }, (_, number) => ({ id: `${number}`, name: `${number}` }));
  participantsStore.replaceViewers(people);
  takeBatch({ changed: true });
  vi.advanceTimersByTime(5000);
  expect(getParticipants).toHaveBeenCalledWith(expect.objectContaining(request));
});

test("after missed updates the page asks once for its permissions, and the answer does not count as an update", async () => {
  const { takePermissions, readOwnPermissions, told } = startSync();
  for (const seq of [1, 2, 3]) takePermissions({ seq });
  vi.advanceTimersByTime(10_000);
  expect(readOwnPermissions).not.toHaveBeenCalled();
  takePermissions({ seq: 5 });
  takePermissions({ seq: 9 });
  await vi.advanceTimersByTimeAsync(3000);
  expect(readOwnPermissions).toHaveBeenCalledTimes(1);
  expect(told).toEqual(["You can now draw"]);
  takePermissions({ seq: 20 });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(readOwnPermissions).toHaveBeenCalledTimes(1);
});

test("an update that comes while the page asks for its permissions is newer than the answer", async () => {
  const { takePermissions, readOwnPermissions, update, told } = startSync();
  readOwnPermissions.mockImplementation(async () => {
    update("viewer", "draw", "present");
    return rights("viewer", "draw");
  });
  for (const seq of [1, 1]) takePermissions({ seq });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(told).toEqual(["You can now present and draw"]);
});

test("the participant learns what has changed for them, and a presentation ends with its permission", () => {
  const { update, told } = startSync();
  update("viewer", "present", "draw");
  update("viewer", "present", "draw", "pin");
  update("viewer");
  expect(sharedStore.get(meetingPermissionsAtom).canPresent).toBe(false);
  update("admin");
  update("viewer");
  expect(told).toEqual([
    "You can now present and draw",
    "You can now pin",
    "presentation stopped",
    "Present, pin and draw permission revoked",
    "promoted",
    "You have been changed to viewer",
  ]);
});
