import { dialog } from "electron";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { focusMainWindow } from "./focusMainWindow";
import { confirmLoss, noteShutdown, setLoss } from "./lossQuestion";

vi.mock("electron", () => ({ dialog: { showMessageBox: vi.fn() } }));
vi.mock("./focusMainWindow", () => ({ focusMainWindow: vi.fn() }));
vi.mock("./sendToMainWindow", () => ({ usableMainWindow: () => ({}) }));

const UPLOAD = { isLive: false, quitText: "This cancels an upload that is at 62%.", reloadText: null };
const showMessageBox = vi.mocked(dialog.showMessageBox as (...values: unknown[]) => Promise<unknown>);

beforeEach(() => {
  vi.useFakeTimers();
  showMessageBox.mockReset().mockResolvedValue({ response: 1 });
  setLoss(UPLOAD);
});
afterEach(() => void vi.useRealTimers());

test("asks only about what the action ends, and once at a time", async () => {
  expect(await confirmLoss("Reload")).toBe(true);
  let answer = (_choice: { response: number }) => {};
  showMessageBox.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)));
  const first = confirmLoss("Quit");
  expect(await confirmLoss("Quit")).toBe(false);
  expect(focusMainWindow, "which may be minimised, and its question with it").toHaveBeenCalledTimes(2);
  answer({ response: 0 });
  expect(await first).toBe(true);
  expect(showMessageBox).toHaveBeenCalledOnce();
  expect(await confirmLoss("Quit"), "cancelled").toBe(false);
  setLoss(null);
  expect(await confirmLoss("Quit")).toBe(true);
});

test("the system's shutdown isn't held up, and one that somebody has cancelled is forgotten", async () => {
  noteShutdown();
  expect(await confirmLoss("Quit")).toBe(true);
  vi.advanceTimersByTime(61_000);
  expect(await confirmLoss("Quit")).toBe(false);
});
