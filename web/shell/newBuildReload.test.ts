// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { screenshareRoomIdAtom } from "../stores/activityState";
import { sharedStore } from "../stores/sharedStore";
import { isEditingText, isIdleRoute, newBuildReloadBlocker } from "./newBuildBlocker";
import { createNewBuildReload } from "./newBuildReload";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function open({ deployed = "b2", blocker = null as string | null, reloadedFor = "" } = {}) {
  const log: string[] = [];
  const state = { deployed, blocker };
  const watch = createNewBuildReload<string>({
    ownBuildId: "b1",
    fetchDeployedBuildId: async () => state.deployed,
    blocker: () => state.blocker,
    hasReloadedFor: (buildId) => buildId === reloadedFor,
    reload: (buildId, isAutomatic) => log.push(`reload ${buildId}${isAutomatic ? "" : " by hand"}`),
    onDeferred: (buildId, reason) => log.push(`${buildId} waits: ${reason}`),
    offerReload: () => log.push("offer"),
  });
  return { log, state, watch };
}

test("ignores the page's own build, and reloads an idle page for another one at once", async () => {
  const { log, state, watch } = open({ deployed: "b1" });
  await watch.check();
  expect(log).toEqual([]);
  state.deployed = "b2";
  await watch.check();
  expect(log).toEqual(["reload b2"]);
});

test("waits while the page is busy, and reloads for the build that was reported first", async () => {
  const { log, state, watch } = open({ blocker: "presenting" });
  await watch.check();
  watch.declare("b3");
  vi.advanceTimersByTime(60_000);
  expect(log).toEqual(["b2 waits: presenting", "offer"]);
  state.blocker = null;
  vi.advanceTimersByTime(60_000);
  expect(log.slice(2)).toEqual(["reload b2"]);
});

test("a tab that has reloaded for a build does not do so again by itself", async () => {
  const { log, watch } = open({ reloadedFor: "b2" });
  await watch.check();
  vi.advanceTimersByTime(60_000);
  expect(log).toEqual(["offer"]);
});

test("pages that can be loaded anew", () => {
  const idle = ["/", "/desktop/", "/workspaces/acme", "/workspaces/acme/members/", "/workspaces/onboarding"];
  const busy = ["/web/meeting/42", "/workspaces/acme/members/u1", "/workspaces", "/zoom"];
  expect([...idle, ...busy].filter(isIdleRoute)).toEqual(idle);
});

test.each([
  ['<input value="Ann">', true],
  ['<input type="email" value="">', false],
  ['<input type="checkbox" value="on">', false],
  ["<textarea>note</textarea>", true],
])("editing in %s: %s", (html, isEditing) => {
  document.body.innerHTML = html;
  expect(isEditingText(document.body.firstElementChild)).toBe(isEditing);
});

test("reloads neither during a presentation nor offline", () => {
  vi.spyOn(navigator, "onLine", "get").mockReturnValue(false);
  expect(newBuildReloadBlocker()).toBe("offline");
  sharedStore.set(screenshareRoomIdAtom, "7");
  expect(newBuildReloadBlocker()).toBe("presenting");
});
