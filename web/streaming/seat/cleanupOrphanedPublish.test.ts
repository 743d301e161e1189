import { expect, test } from "vitest";
import { type OrphanTraces, orphanedRoom } from "./cleanupOrphanedPublish";

test.each<[rule: string, Partial<OrphanTraces>, room: string | null]>([
  ["nothing was left", {}, null],
  ["the page died while it published", { storedRoom: "B" }, "B"],
  ["the seat could not be given back", { pendingRoom: "A" }, "A"],
  ["a later room has replaced the one of a pending stop", { pendingRoom: "A", storedRoom: "B" }, "B"],
  ["a buffered file goes on after a reload", { storedRoom: "B", isResumable: true }, null],
  ["a buffered file that was being stopped", { pendingRoom: "B", storedRoom: "B", isResumable: true }, "B"],
  ["this page already publishes", { pendingRoom: "A", storedRoom: "B", isPublishing: true }, null],
])("left behind: %s", (_rule, traces, room) => {
  expect(orphanedRoom({ isPublishing: false, pendingRoom: null, storedRoom: null, ...traces })).toBe(room);
});
