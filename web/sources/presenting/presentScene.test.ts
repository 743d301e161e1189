// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { heldRoomAtom, workAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";
import { streaming } from "../../streaming/streaming";
import { presentScene } from "./presentScene";

vi.mock("../../streaming/streaming", () => ({
  streaming: { selectSource: vi.fn(), releaseOthers() {} },
}));

it("starts a scene when none was live, but not again after a stop in the middle of a switch", async () => {
  vi.mocked(streaming.selectSource).mockImplementation(async () => {
    sharedStore.set(heldRoomAtom, null);
    return { success: true };
  });
  const startScene = vi.fn();
  sharedStore.set(heldRoomAtom, { roomId: "1", pipeline: "scene" });
  await presentScene({ id: "cube" }, startScene);
  const start = { id: Symbol("start"), phase: "starting" } as const;
  sharedStore.set(workAtom, [start]);
  await presentScene({ id: "cube" }, startScene);
  expect(startScene).not.toHaveBeenCalled();
  sharedStore.set(workAtom, []);
  await presentScene({ id: "cube" }, startScene);
  expect(startScene).toHaveBeenCalledOnce();
});
