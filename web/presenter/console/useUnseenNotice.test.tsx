// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { heldRoomAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { toast } from "../../ui/toast";
import { useUnseenNotice } from "./useUnseenNotice";

function Console({ isConnected }: { isConnected: boolean }) {
  useUnseenNotice(isConnected);
  return null;
}

test("a presenter is told for as long as they are in no meeting, before and after it", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.useFakeTimers();
  const warn = vi.spyOn(toast, "warning").mockReturnValue(undefined as never);
  const dismiss = vi.spyOn(toast, "dismiss").mockReturnValue(undefined as never);
  const root = createRoot(document.createElement("div"));
  const render = (isConnected: boolean) =>
    act(async () => root.render(<Console isConnected={isConnected} />));
  const wait = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

  await render(true);
  await wait(60_000);
  await act(async () => sharedStore.set(heldRoomAtom, { roomId: "7", pipeline: "engine" }));
  await wait(4_900);
  await render(false);
  await wait(60_000);
  expect(warn, "without a presentation, or a connection that tells of meetings").not.toHaveBeenCalled();

  await render(true);
  await wait(5_000);
  expect(warn).toHaveBeenCalledTimes(1);
  dismiss.mockClear();
  await act(async () =>
    streamingStoreActions.setConnectedPlatform({ platform: "zoom", meetingId: "review" }),
  );
  expect(dismiss).toHaveBeenCalledTimes(1);
  await act(async () => streamingStoreActions.setMeetingWithRoles([{ meetingId: "review" }]));
  await act(async () => streamingStoreActions.setMeetingWithRoles(undefined));
  await wait(60_000);
  expect(warn, "its rights may be told late, or never").toHaveBeenCalledTimes(1);
  await act(async () => streamingStoreActions.setMeetingWithRoles([]));
  await wait(5_000);
  expect(warn.mock.lastCall?.[0]).toBe("You still present in a meeting that you have closed");
  await act(async () => root.unmount());
});
