// @vitest-environment jsdom
import { createRoot } from "react-dom/client";
import { beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { testRefusal } from "../api/testRefusal";
import { usersApi } from "../api/usersApi";
import { userCell } from "../stores/identityState";
import { sharedStore } from "../stores/sharedStore";
import {
  nextFileBufferModeAtom,
  orgBufferChoiceAtom,
  userFileBufferModeAtom,
  workspaceFileBufferDefaultAtom,
} from "./bufferState";
import { useFileBufferMode } from "./useBufferModes";

let setMode: ReturnType<typeof useFileBufferMode>["setMode"] = () => {};
let bufferFiles = () => {};
function Settings() {
  ({ setMode, bufferFiles } = useFileBufferMode());
  return null;
}

beforeAll(async () => {
  createRoot(document.createElement("div")).render(<Settings />);
  await vi.waitUntil(() => setMode.length > 0);
});

test("saves the buffer mode that is chosen once the service is back", async () => {
  const saved: unknown[] = [];
  let isAway = true;
  vi.spyOn(usersApi, "updateBufferPreferences").mockImplementation(async (change) => {
    if (isAway) throw testRefusal(502);
    saved.push(change.fileBufferMode);
    return {};
  });
  vi.useFakeTimers();
  setMode("s3");
  await vi.advanceTimersByTimeAsync(1_000);
  setMode("mediapackage");
  isAway = false;
  await vi.advanceTimersByTimeAsync(10_000);
  vi.useRealTimers();
  expect(new Set(saved)).toEqual(new Set(["no_cache"]));
});

test.each([
  ["mediapackage", "mediapackage"],
  ["manual", "s3"],
] as const)("buffers again as a workspace with the default %s wants it: %s", (byDefault, mode) => {
  onTestFinished(() => sharedStore.set(orgBufferChoiceAtom, false));
  sharedStore.set(orgBufferChoiceAtom, true);
  sharedStore.set(workspaceFileBufferDefaultAtom, byDefault);
  onTestFinished(() => sharedStore.set(workspaceFileBufferDefaultAtom, null));
  setMode("manual");
  bufferFiles();
  expect(sharedStore.get(nextFileBufferModeAtom)).toBe(mode);
});

test("a choice that could be saved nowhere holds for its page, but not for the next person there", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  vi.spyOn(usersApi, "updateBufferPreferences").mockRejectedValue(testRefusal(403));
  vi.spyOn(Storage.prototype, "setItem").mockImplementation(() => {
    throw new DOMException("Storage is refused", "SecurityError");
  });
  sharedStore.set(userCell, { id: "iris", email: "" });
  setMode("s3");
  // The service names none.
  sharedStore.set(userFileBufferModeAtom, null);
  expect(sharedStore.get(nextFileBufferModeAtom)).toBe("s3");
  setMode("s3");
  sharedStore.set(userCell, { id: "noel", email: "" });
  expect(sharedStore.get(nextFileBufferModeAtom)).toBe("manual");
});
