// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { heldRoomAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";
import { streaming } from "../../streaming/streaming";
import { localFileRowsAtom } from "./localFileRows";
import { watchExports } from "./newerExport";

it("offers a film on air again once its next export is whole", async () => {
  vi.useFakeTimers();
  let size = 1;
  const stat = async () => ({ path: "/a.mov", size, mtimeMs: size });
  // The desktop process logs each one that fails.
  const grantRead = vi.fn(stat);
  grantRead.mockRejectedValueOnce(new Error("its drive is away"));
  vi.stubGlobal("desktopAPI", { files: { grantRead, stat } } as unknown as DesktopApi);
  const select = vi.spyOn(streaming, "selectSource").mockResolvedValue({ success: true });
  uploadQueue.addFilesToQueue([new File([], "a.mov")], "/a.mov", true);
  const source = { type: "file", filePath: "/a.mov" } as const;
  sharedStore.set(heldRoomAtom, { roomId: "5", pipeline: "engine", source });
  const stop = watchExports();
  const row = () => sharedStore.get(localFileRowsAtom)[0];
  const look = () => vi.advanceTimersByTimeAsync(5_000);
  await look();
  await look();
  expect(row()?.item.facts).toBeUndefined();

  // It is being rendered.
  for (size = 2; size < 4; size += 1) {
    await look();
    expect(row()?.item.facts).toBeUndefined();
  }
  await look();
  await look();
  expect(row()?.item.facts).toEqual(["There is a newer export."]);

  row()?.select();
  await vi.advanceTimersByTimeAsync(0);
  expect(select).toHaveBeenCalledWith({ ...source, isNewExport: true });
  expect(row()?.item.facts).toBeUndefined();
  expect(grantRead).toHaveBeenCalledTimes(2);
  stop();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});
