// @vitest-environment jsdom
import { expect, onTestFinished, test, vi } from "vitest";
import { type FeatureDefaults, workspacesApi } from "../api/workspacesApi";
import { connectWebSocket } from "../realtime/socket";
import { testSocket } from "../realtime/testSocket";
import { sharedStore } from "../stores/sharedStore";
import { currentWorkspaceSlugAtom } from "../stores/workspaceState";
import { areRulesCurrentAtom, followMissedRules } from "./missedRules";
import { forensicDefaultOnAtom, protectionSyncedAtom } from "./securityState";

vi.mock("socket.io-client", () => import("../realtime/testSocket"));

test("a start waits for rules that an admin has changed, or may have while the line was down", async () => {
  const answers: ((rules: FeatureDefaults) => void)[] = [];
  vi.spyOn(workspacesApi, "getEffectiveFeatureDefaults").mockImplementation(
    () => new Promise((resolve) => answers.push(resolve)),
  );
  sharedStore.set(currentWorkspaceSlugAtom, "northlight");
  sharedStore.set(protectionSyncedAtom, true);
  onTestFinished(followMissedRules());
  connectWebSocket("iris");
  testSocket().open("a");
  expect(sharedStore.get(areRulesCurrentAtom), "nothing was missed before").toBe(true);

  for (const [change, forensicWatermarkDefault] of [
    [() => testSocket().open("b"), "on"],
    [() => testSocket().emit("workspace-updated"), "off"],
  ] as const) {
    change();
    expect(sharedStore.get(areRulesCurrentAtom)).toBe(false);
    await vi.waitFor(() => expect(answers).toHaveLength(1));
    answers.pop()?.({ forensicWatermarkDefault });
    const isCurrent = new Promise<boolean>((resolve) => {
      sharedStore.sub(areRulesCurrentAtom, () => resolve(sharedStore.get(forensicDefaultOnAtom)));
    });
    expect(await isCurrent, "they are applied by then").toBe(forensicWatermarkDefault === "on");
  }
});
