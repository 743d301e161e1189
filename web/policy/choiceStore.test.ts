// @vitest-environment jsdom
import { expect, test } from "vitest";
import { sharedStore } from "../stores/sharedStore";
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
