// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { useTrailingDebounce } from "./useTrailingDebounce";

const heard = vi.fn();
let call = (_text: string) => {};
function Caller() {
  call = useTrailingDebounce(heard, 300);
  return null;
}

it("calls back once, with the last of several calls, and not after the component is gone", () => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const root = createRoot(document.createElement("div"));
  act(() => root.render(<Caller />));

  call("first");
  vi.advanceTimersByTime(299);
  call("last");
  vi.advanceTimersByTime(299);
  expect(heard).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(heard.mock.calls).toEqual([["last"]]);

  call("late");
  act(() => root.unmount());
  vi.advanceTimersByTime(300);
  expect(heard).toHaveBeenCalledOnce();
});
