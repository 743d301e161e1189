// @vitest-environment jsdom
import { act, createElement } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { buildId } from "../platform/buildInfo";
import { heldRoomAtom } from "../stores/activityState";
import { browserFileList } from "../stores/browserFileList";
import { sharedStore } from "../stores/sharedStore";
import { toast } from "../ui/toast";
import { isEditingText, isIdleRoute, newBuildReloadBlocker } from "./newBuildBlocker";
import { createNewBuildReload } from "./newBuildReload";
import { useNewBuildReload } from "./useNewBuildReload";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function open({ deployed = "b2" as string | null, blocker = null as string | null, reloadedFor = "" } = {}) {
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

test("an idle page that keeps missing a module of its own build is loaded anew once", async () => {
  for (const [blocker, reloadedFor, expected] of [
    [null, "", ["reload chunk-missing"]],
    [null, "chunk-missing", []],
    ["presenting", "", []],
  ] as const) {
    const { log, watch } = open({ deployed: "b1", blocker, reloadedFor });
    await watch.checkMissing();
    await watch.checkMissing();
    await watch.check();
    await watch.checkMissing();
    await watch.checkMissing();
    expect(log).toEqual([]);
    await watch.checkMissing();
    expect(log).toEqual(expected);
  }
});

test("waits while the page is busy or the service is away, and reloads for the build that was reported first", async () => {
  const { log, state, watch } = open({ blocker: "presenting" });
  await watch.check();
  state.deployed = "b3";
  await watch.check();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(log).toEqual(["b2 waits: presenting", "offer"]);
  Object.assign(state, { blocker: null, deployed: null });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(log).toHaveLength(2);
  state.deployed = "b3";
  await vi.advanceTimersByTimeAsync(60_000);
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

test("reloads neither offline, nor during a presentation or within ten minutes after it", () => {
  const onLine = vi.spyOn(navigator, "onLine", "get").mockReturnValue(false);
  expect(newBuildReloadBlocker()).toBe("offline");
  onLine.mockReturnValue(true);
  sharedStore.set(heldRoomAtom, { roomId: "7", pipeline: "screenshare" });
  vi.advanceTimersByTime(700_000);
  expect(newBuildReloadBlocker()).toBe("presenting");
  sharedStore.set(heldRoomAtom, null);
  vi.advanceTimersByTime(599_000);
  expect(newBuildReloadBlocker()).toBe("presenting");
  vi.advanceTimersByTime(1_000);
  expect(newBuildReloadBlocker()).toBeNull();
});

const Page = () => void useNewBuildReload();

test.each([
  ["an outage", () => Promise.reject(new TypeError("Failed to fetch")), []],
  ["the page's own build", async () => Response.json({ buildId }), []],
  ["another build", async () => Response.json({ buildId: "b2" }), ["A new version of Tessavon is available"]],
])(
  "a module that can't be loaded means a new version only with %s, which waits while something is live, or films are listed that only this page has",
  async (_what, respond, offered) => {
    vi.stubGlobal("fetch", respond);
    const offer = vi.spyOn(toast, "info").mockReturnValue();
    vi.spyOn(navigator, "onLine", "get").mockReturnValue(false);
    sharedStore.set(heldRoomAtom, { roomId: "7", pipeline: "screenshare" });
    vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
    const root = createRoot(document.createElement("div"));
    act(() => root.render(createElement(Page)));
    window.dispatchEvent(Object.assign(new Event("vite:preloadError"), { payload: new TypeError() }));
    await vi.advanceTimersByTimeAsync(10);
    browserFileList.addFiles([new File([], "next.mp4")]);
    sharedStore.set(heldRoomAtom, null);
    expect(offer).not.toHaveBeenCalled();
    browserFileList.clear();
    expect(offer.mock.calls.map(([title]) => title)).toEqual(offered);
    act(() => root.unmount());
    vi.unstubAllGlobals();
  },
);
