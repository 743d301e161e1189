// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { workspacesApi } from "../../api/workspacesApi";
import { followMissedRules } from "../../policy/missedRules";
import { protectionSyncedAtom } from "../../policy/securityState";
import { CHECKING_SECURITY_TEXT } from "../../policy/securityTexts";
import { connectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { sharedStore } from "../../stores/sharedStore";
import { currentWorkspaceSlugAtom } from "../../stores/workspaceState";
import { ProtectionWait } from "./ProtectionWait";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

test("says why a start waits also after an outage, in which the rules may have changed", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.useFakeTimers();
  vi.spyOn(workspacesApi, "getEffectiveFeatureDefaults").mockReturnValue(new Promise(() => {}));
  sharedStore.set(currentWorkspaceSlugAtom, "northlight");
  sharedStore.set(protectionSyncedAtom, true);
  onTestFinished(followMissedRules());
  connectWebSocket("iris");
  testSocket().open("a");
  const host = document.createElement("div");
  const root = createRoot(host);
  act(() => root.render(<ProtectionWait />));
  expect(host.textContent).toBe("");

  act(() => testSocket().open("b"));
  act(() => vi.advanceTimersByTime(1_000));
  expect(host.textContent).toBe(CHECKING_SECURITY_TEXT);
  act(() => root.unmount());
  vi.useRealTimers();
});
