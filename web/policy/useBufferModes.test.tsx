// @vitest-environment jsdom
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import { testRefusal } from "../api/testRefusal";
import { usersApi } from "../api/usersApi";
import { useFileBufferMode } from "./useBufferModes";

let setMode: ReturnType<typeof useFileBufferMode>["setMode"] = () => {};
function Settings() {
  ({ setMode } = useFileBufferMode());
  return null;
}

test("saves the buffer mode that is chosen once the service is back", async () => {
  const root = createRoot(document.createElement("div"));
  root.render(<Settings />);
  await vi.waitUntil(() => setMode.length > 0);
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
  root.unmount();
});
