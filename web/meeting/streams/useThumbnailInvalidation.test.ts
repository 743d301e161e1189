import { expect, it, vi } from "vitest";
import { roomThumbnailsAtom, stageRoomAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { dropThumbnailsOffStage } from "./useThumbnailInvalidation";

it("drops a thumbnail a minute after its room has left the stage", () => {
  vi.useFakeTimers();
  sharedStore.set(roomThumbnailsAtom, { ann: "data:,a", ben: "data:,b" });
  const list = ["ann", "ben"].map((name) => ({ roomId: name, presenterId: name }));
  const show = (presenterId: string) =>
    sharedStore.set(stageRoomAtom, (stage) => ({ ...stage, list, shown: { presenterId, why: "chosen" } }));
  const keptAfter = (ms: number) => {
    vi.advanceTimersByTime(ms);
    return Object.keys(sharedStore.get(roomThumbnailsAtom));
  };
  show("ann");
  const end = dropThumbnailsOffStage();
  expect(keptAfter(600_000)).toEqual(["ann", "ben"]);
  show("ben");
  expect(keptAfter(59_000)).toEqual(["ann", "ben"]);
  show("ann");
  expect(keptAfter(59_000), "back in time").toEqual(["ann", "ben"]);
  expect(keptAfter(1000)).toEqual(["ann"]);
  end();
  vi.useRealTimers();
});
