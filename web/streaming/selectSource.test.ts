import { beforeEach, expect, it, vi } from "vitest";
import type { SelectWindowResult } from "../../src/shared/desktopApi";
import { streamingLoadingAtom } from "../stores/activityState";
import { sharedStore } from "../stores/sharedStore";
import { createSourceSelection } from "./selectSource";
import { selectedSourceAtom } from "./store/selectedSource";
import { streamingStoreActions } from "./store/streamingStoreActions";

const selection = () => sharedStore.get(selectedSourceAtom);
const showError = vi.fn();

/** An engine that captures the windows from 1 to 9; `answers` come when the scenario says so. */
function selecting(selectWindowSource: (id: number) => Promise<SelectWindowResult>) {
  const success = async () => ({ success: true });
  return createSourceSelection({
    engine: () => ({
      getStatus: async () => null,
      selectScreenSource: async () => ({ success: false, error: "No such display" }),
      selectPremiereSource: success,
      setPreviewEnabled: success,
      selectWindowSource,
    }),
    announceSource: () => {},
    showError,
  });
}

beforeEach(() => {
  showError.mockClear();
  streamingStoreActions.setSelectedSource(null);
  streamingStoreActions.setStreamingStatus({ publishers: { janus: "publishing" } });
});

it("goes back to what the engine shows when a window has gone, also after two quick picks", async () => {
  const select = selecting(async (id) =>
    id < 10 ? { success: true } : { success: false, reason: "id_not_in_list" },
  );
  await select({ type: "window", windowId: 7 });
  const answers = await Promise.all([
    select({ type: "window", windowId: 11 }),
    select({ type: "window", windowId: 12 }),
  ]);
  expect(answers.map(({ reason }) => reason)).toEqual(["id_not_in_list", "id_not_in_list"]);
  expect(selection()).toMatchObject({ type: "window", windowId: 7 });
  expect(sharedStore.get(streamingLoadingAtom).isLoading).toBe(false);
});

it("says that a screen was refused, and keeps it for the next start", async () => {
  const select = selecting(async () => ({ success: true }));
  expect(await select({ type: "screen", displayId: 3 })).toEqual({ success: false });
  expect(showError).toHaveBeenCalledWith("No such display");
  expect(selection()).toMatchObject({ type: "screen", displayId: 3 });
});

it("keeps the new choice while the engine has no source between two kinds", async () => {
  const select = selecting(async () => {
    streamingStoreActions.setStreamingStatus({ source: { video: { type: "none" } } });
    return { success: true };
  });
  streamingStoreActions.setSelectedSource({ type: "premiere" });
  await select({ type: "window", windowId: 7 });
  expect(selection()).toMatchObject({ type: "window", windowId: 7 });
});
