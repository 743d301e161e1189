// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import type { PipelineName, SelectedSource } from "../../stores/selectedSource";
import { setPublisherRoomId } from "../store/presentationSetters";
import { streaming } from "../streaming";
import { recoverFromOutage, stopForOutage } from "./consoleLifetime";

it.each<[what: string, source: SelectedSource | undefined, pipeline: PipelineName]>([
  ["3D scene", { type: "miris", mirisAssetUuid: "cube" }, "scene"],
  ["buffered screenshare", undefined, "screenshare"],
])("a %s outlasts a change of network", async (_what, source, pipeline) => {
  const stop = vi.spyOn(streaming, "stopStreaming").mockResolvedValue();
  setPublisherRoomId("1", source, pipeline);
  const settled = stopForOutage();
  recoverFromOutage();
  await settled;
  expect(stop).not.toHaveBeenCalled();
});
