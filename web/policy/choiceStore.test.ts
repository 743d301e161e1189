// @vitest-environment jsdom
import { expect, test } from "vitest";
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
