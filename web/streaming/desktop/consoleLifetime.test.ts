// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { setPublisherRoomId } from "../store/presentationSetters";
import { streaming } from "../streaming";
import { stopForOutage } from "./consoleLifetime";

it("a 3D scene outlasts a change of network, as viewers don't load it from this computer", async () => {
  const stop = vi.spyOn(streaming, "stopStreaming").mockResolvedValue();
  setPublisherRoomId("1", { type: "miris", mirisAssetUuid: "cube" });
  await stopForOutage();
  expect(stop).not.toHaveBeenCalled();
});
