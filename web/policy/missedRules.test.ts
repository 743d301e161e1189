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

test("a start waits for rules that may have changed while the connection was down", async () => {
  let answer = (_rules: FeatureDefaults) => {};
  vi.spyOn(workspacesApi, "getEffectiveFeatureDefaults").mockReturnValue(
    new Promise((resolve) => {
      answer = resolve;
    }),
  );
  sharedStore.set(currentWorkspaceSlugAtom, "northlight");
  sharedStore.set(protectionSyncedAtom, true);
  onTestFinished(followMissedRules());
  connectWebSocket("iris");
  testSocket().open("a");
  expect(sharedStore.get(areRulesCurrentAtom), "nothing was missed before").toBe(true);

  testSocket().open("b");
  expect(sharedStore.get(areRulesCurrentAtom)).toBe(false);
  answer({ forensicWatermarkDefault: "on" });
  const isCurrent = new Promise<boolean>((resolve) => {
    sharedStore.sub(areRulesCurrentAtom, () => resolve(sharedStore.get(forensicDefaultOnAtom)));
  });
  expect(await isCurrent, "they are applied by then").toBe(true);
});
