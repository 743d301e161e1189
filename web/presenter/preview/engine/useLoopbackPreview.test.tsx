// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { type LoopbackListener, openLoopbackPreview } from "./openLoopbackPreview";
import { useLoopbackPreview } from "./useLoopbackPreview";

vi.mock("./openLoopbackPreview", () => ({ openLoopbackPreview: vi.fn() }));
vi.mock("../../../platform/getDesktopBridge", () => ({ getDesktopBridge: () => ({ local: {} }) }));

function Preview({ isTaken }: { isTaken: boolean }) {
  useLoopbackPreview({ shouldConnect: true, isTaken, sourceKey: "window 7" });
  return null;
}

test("a preview that was hung up for a hidden window connects anew when the window is used again", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  let listener: LoopbackListener | undefined;
  const open = vi.mocked(openLoopbackPreview).mockImplementation((_local, given) => {
    listener = given;
    return () => {};
  });
  const root = createRoot(document.createElement("div"));
  const show = (isTaken: boolean) => act(async () => root.render(<Preview isTaken={isTaken} />));
  const focus = () => act(async () => window.dispatchEvent(new Event("focus")));

  await show(false);
  await act(async () => listener?.connectionChanged("connected"));
  await show(true);
  await focus();
  expect(open).toHaveBeenCalledTimes(1);
  await show(false);
  await focus();
  expect(open).toHaveBeenCalledTimes(2);
  const hasFocus = vi.spyOn(document, "hasFocus").mockReturnValue(false);
  await act(async () => listener?.connectionChanged("failed"));
  expect(open, "nobody looks at it").toHaveBeenCalledTimes(2);
  await focus();
  expect(open).toHaveBeenCalledTimes(3);
  hasFocus.mockReturnValue(true);
  await act(async () => listener?.connectionChanged("failed"));
  expect(open).toHaveBeenCalledTimes(4);
  await act(async () => root.unmount());
});
