// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { EMPTY_STAGE, stageRoomAtom, watchRetryNonceAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { useSelectActiveStream } from "./useSelectActiveStream";

let select = (_roomId: string) => {};

function Strip() {
  select = useSelectActiveStream("m", () => {});
  return null;
}

it("tries to reach the presentation on the stage again when its tile is pressed", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  sharedStore.set(stageRoomAtom, {
    ...EMPTY_STAGE,
    list: [{ roomId: "1", presenterId: "ann" }],
    shown: { presenterId: "ann", why: "first" },
    dead: ["ann"],
  });
  const root = createRoot(document.createElement("div"));
  act(() => root.render(<Strip />));
  const tries = [1, 2].map(() => {
    select("1");
    return sharedStore.get(watchRetryNonceAtom);
  });
  expect(tries, "only while it can't be reached").toEqual([1, 1]);
  act(() => root.unmount());
  sharedStore.set(stageRoomAtom, EMPTY_STAGE);
  vi.unstubAllGlobals();
});
