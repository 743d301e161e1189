import { expect, it, onTestFinished } from "vitest";
import { activeRoomIdAtom, liveRoomIdsAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { chosenRoomIdAtom, leaveUnreachableRooms, unreachableRoomIdsAtom } from "./unreachableRooms";

it("leaves a dead room for another, but not in circles or against the viewer's choice", async () => {
  onTestFinished(leaveUnreachableRooms());
  const stageAfter = async (change: () => void) => {
    change();
    await Promise.resolve();
    return sharedStore.get(activeRoomIdAtom);
  };
  const list = (...rooms: string[]) => stageAfter(() => sharedStore.set(liveRoomIdsAtom, rooms));
  const giveUp = (roomId: string) => stageAfter(() => sharedStore.set(unreachableRoomIdsAtom, [roomId]));

  sharedStore.set(activeRoomIdAtom, "1");
  await list("1");
  expect(await giveUp("1")).toBe("1");
  expect(await list("1", "2")).toBe("2");
  expect(await giveUp("2")).toBe("2");
  expect(await list("1", "2", "3")).toBe("3");
  sharedStore.set(chosenRoomIdAtom, "1");
  sharedStore.set(activeRoomIdAtom, "1");
  expect(await giveUp("1")).toBe("1");
});
