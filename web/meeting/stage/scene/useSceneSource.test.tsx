// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import type { StreamEntry } from "../../../realtime/events/streams";
import { EMPTY_STAGE, stageRoomAtom } from "../../../stores/meetingRoomState";
import { sharedStore } from "../../../stores/sharedStore";
import type { StageProps } from "../Stage";
import { useSceneSource } from "./useSceneSource";

function Stage() {
  const stream = { roomId: "7" } as StreamEntry;
  const source = useSceneSource({ meetingId: "m", stream, showOverlay: true } as StageProps<never>);
  return source.isPerhapsOver ? "perhaps over" : "the scene";
}

it("covers a scene without a connection, whose presentation may be over", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  sharedStore.set(stageRoomAtom, { ...EMPTY_STAGE, isCurrent: false });
  const page = document.createElement("div");
  const root = createRoot(page);
  await act(async () => root.render(<Stage />));
  await act(() => vi.advanceTimersByTimeAsync(100_000));
  expect(page.textContent).toBe("the scene");
  await act(() => vi.advanceTimersByTimeAsync(30_000));
  expect(page.textContent).toBe("perhaps over");
  await act(async () => root.unmount());
  vi.useRealTimers();
});
