// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { copyText } from "./clipboard";
import { useCopy } from "./useCopy";

vi.mock("./clipboard", () => ({ copyText: vi.fn(async () => true) }));

function CopyButton() {
  const { isCopied, copy } = useCopy();
  return (
    <button type="button" onClick={() => void copy("text")}>
      {isCopied ? "Copied!" : "Copy"}
    </button>
  );
}

test("a button says for two seconds after the last press that it has copied, if it has", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.useFakeTimers();
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  onTestFinished(() => {
    act(() => root.unmount());
    vi.useRealTimers();
  });
  await act(async () => root.render(<CopyButton />));
  const press = () => act(async () => page.querySelector("button")?.click());
  const wait = (ms: number) => act(async () => void vi.advanceTimersByTime(ms));

  await press();
  await wait(1_500);
  await press();
  await wait(1_500);
  expect(page.textContent).toBe("Copied!");
  await wait(500);
  expect(page.textContent).toBe("Copy");

  vi.mocked(copyText).mockResolvedValueOnce(false);
  await press();
  expect(page.textContent).toBe("Copy");
});
