// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { heldRoomAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";
import { toast } from "../../ui/toast";
import { offerStopOnceLeft } from "./offerStop";

test("offers Stop on the next page for as long as the presentation goes on, and not in the room", () => {
  const offer = vi.spyOn(toast, "action").mockImplementation(() => {});
  const dismiss = vi.spyOn(toast, "dismiss").mockImplementation(() => {});
  const leave = offerStopOnceLeft();
  sharedStore.set(heldRoomAtom, { roomId: "7", pipeline: "buffered" });
  expect(offer).not.toHaveBeenCalled();
  leave();
  expect(offer).toHaveBeenCalledTimes(1);
  dismiss.mockClear();
  sharedStore.set(heldRoomAtom, null);
  expect(dismiss).toHaveBeenCalledTimes(1);
});
