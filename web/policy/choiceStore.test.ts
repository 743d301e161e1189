// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { sharedStore } from "../stores/sharedStore";
import { runSignOutCleaners } from "../stores/signOutCleaners";
import { currentWorkspaceSlugAtom, storedWorkspaceSlugAtom } from "../stores/workspaceState";
import { workspaceChoiceStorage } from "./choiceStore";

test("keeps a choice made while the workspaces can't be loaded, for the remembered workspace", () => {
  const open = () => workspaceChoiceStorage("choice-by-workspace", "former-flag");
  sharedStore.set(storedWorkspaceSlugAtom, "northlight");
  open().persist(true);
  const afterReload = open();
  expect(sharedStore.get(afterReload.stored)).toBe(true);
  sharedStore.set(currentWorkspaceSlugAtom, "me");
  expect(sharedStore.get(afterReload.stored)).toBeNull();
});

test("an 'off' that isn't kept ends with the page, and an 'on' doesn't", () => {
  const open = () => workspaceChoiceStorage("for-this-page", "former-page-flag", { keepsOff: false });
  for (const isOn of [true, false]) {
    sharedStore.set(currentWorkspaceSlugAtom, "delta");
    const choice = open();
    choice.persist(isOn);
    expect([sharedStore.get(choice.stored), sharedStore.get(open().stored)]).toEqual([isOn, isOn || null]);
  }
});

test("a choice follows its workspace to a new URL and back, also over a reload", async () => {
  const load = async (slug: string) => {
    vi.resetModules();
    const { rememberOrganizations } = await import("../stores/renamedWorkspaces");
    const workspaces = await import("../stores/workspaceState");
    const { workspaceChoiceStorage: open } = await import("./choiceStore");
    rememberOrganizations([{ slug, organization: { id: "org_1" } }]);
    sharedStore.set(workspaces.currentWorkspaceSlugAtom, slug);
    const choice = open("drm-after-rename", "former-drm-flag");
    return { read: () => sharedStore.get(choice.stored), ...choice };
  };
  (await load("northlight")).persist(true);
  const renamed = await load("northlight-films");
  expect(renamed.read()).toBe(true);
  renamed.persist(false);
  const back = await load("northlight");
  expect(back.read()).toBe(false);
  (await load("aurora")).forgetOff();
  expect((await load("northlight")).read()).toBeNull();
});

test("the next person at this browser presents unprotected only by their own choice", () => {
  const open = () => workspaceChoiceStorage("drm-by-workspace", "former-drm-flag");
  const choice = open();
  for (const [slug, isOn] of [
    ["acme", false],
    ["bolt", true],
  ] as const) {
    sharedStore.set(currentWorkspaceSlugAtom, slug);
    choice.persist(isOn);
  }
  runSignOutCleaners();
  for (const store of [choice, open()]) {
    sharedStore.set(currentWorkspaceSlugAtom, "acme");
    expect(sharedStore.get(store.stored)).toBeNull();
    sharedStore.set(currentWorkspaceSlugAtom, "bolt");
    expect(sharedStore.get(store.stored)).toBe(true);
  }
});

test("nor does an expired session leave them an 'off'; what the page was opened with holds", async () => {
  const load = async (userId: string, linkedSlug?: string) => {
    vi.resetModules();
    const { userCell } = await import("../stores/identityState");
    const workspaces = await import("../stores/workspaceState");
    const { workspaceChoiceStorage: open } = await import("./choiceStore");
    const choice = open("drm-after-expiry", "former-drm-flag");
    const choose = (slug: string) => sharedStore.set(workspaces.currentWorkspaceSlugAtom, slug);
    if (linkedSlug) {
      choose(linkedSlug);
      sharedStore.set(choice.stored, false);
    }
    sharedStore.set(userCell, { id: userId, email: "" });
    const read = (slug: string) => {
      choose(slug);
      return sharedStore.get(choice.stored);
    };
    return { choose, read, persist: choice.persist };
  };
  const iris = await load("iris");
  for (const slug of ["acme", "bolt"]) {
    iris.choose(slug);
    iris.persist(false);
  }
  expect((await load("iris")).read("acme")).toBe(false);
  const noel = await load("noel", "bolt");
  expect([noel.read("acme"), noel.read("bolt")]).toEqual([null, false]);
  expect((await load("noel")).read("bolt")).toBeNull();
});
