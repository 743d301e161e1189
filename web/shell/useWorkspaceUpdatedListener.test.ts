import { expect, test, vi } from "vitest";
import { queryClient } from "../stores/queryClient";
import { refreshWorkspacesSoon } from "./useWorkspaceUpdatedListener";

test("many changes at once are asked for together", async () => {
  vi.useFakeTimers();
  const refresh = vi.spyOn(queryClient, "invalidateQueries").mockResolvedValue();
  const lists = () =>
    refresh.mock.calls.filter(([filters]) => filters?.queryKey?.[0] === "workspaces").length;
  for (let change = 0; change < 20; change++) refreshWorkspacesSoon();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(lists()).toBe(1);
  refreshWorkspacesSoon();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(lists()).toBe(2);
  vi.useRealTimers();
});
