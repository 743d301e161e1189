// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { userCell } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { toast } from "../../ui/toast";
import { withFullList, withStarted, withStopped } from "./streamList";
import { changeStreamList, tellStage } from "./streamsState";
import { useShownInstead } from "./useShownInstead";

function Page() {
  useShownInstead();
  return null;
}

it("tells a presenter for as long as everybody sees somebody else", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const warn = vi.spyOn(toast, "warning").mockReturnValue(undefined as never);
  const dismiss = vi.spyOn(toast, "dismiss").mockReturnValue(undefined as never);
  const entry = (userId: string, roomId: string) =>
    ({ userId, roomId, userName: userId, streamType: "webrtc" }) as const;
  sharedStore.set(userCell, { id: "me", email: "" });
  const root = createRoot(document.createElement("div"));
  act(() => root.render(<Page />));

  act(() =>
    changeStreamList((held) => withFullList(held, [entry("Ann", "1"), entry("me", "2")]), { type: "listed" }),
  );
  expect(warn.mock.calls.flat()[0]).toBe(
    "Everybody still sees Ann's presentation. Yours follows when it ends.",
  );
  expect(dismiss).not.toHaveBeenCalled();
  act(() => tellStage({ type: "wanted", roomId: "1", why: "chosen" }));
  expect(dismiss, "they want to see her").toHaveBeenCalledOnce();
  act(() => tellStage({ type: "wanted", roomId: "1", why: "pinned" }));
  act(() => tellStage({ type: "goesOn", presenterId: "Ann" }));
  act(() => changeStreamList((held) => withStopped(held, "1"), { type: "ended", roomId: "1" }));
  const next = entry("Ann", "3");
  act(() => changeStreamList((held) => withStarted(held, next), { type: "started", presenterId: "Ann" }));
  expect([warn.mock.calls.length, dismiss.mock.calls.length], "it stays between two videos").toEqual([2, 1]);
  act(() => changeStreamList((held) => withStopped(held, "3"), { type: "ended", roomId: "3" }));
  expect([warn.mock.calls.length, dismiss.mock.calls.length]).toEqual([2, 2]);
  act(() => root.unmount());
  vi.unstubAllGlobals();
});
