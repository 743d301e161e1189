// @vitest-environment jsdom
import { beforeEach, expect, test } from "vitest";
import { localFileBufferModeAtom } from "../policy/bufferState";
import { drmChoiceAtom, forensicChoiceAtom } from "../policy/securityState";
import { sharedStore } from "../stores/sharedStore";
import { currentWorkspaceSlugAtom, storedWorkspaceSlugAtom } from "../stores/workspaceState";
import { applyHashParams, stripHashParams } from "./applyHashParams";

beforeEach(() => window.history.replaceState(null, "", "/web/meeting/7?x=1"));

test("a link brings its workspace, and protection for that workspace only", () => {
  window.location.hash = "#workspaceSlug=acme&drm=1&source=drm-popup&bufferMode=mediapackage&tab=2";
  applyHashParams();
  stripHashParams();
  expect(localStorage.getItem("lastWorkspace")).toBe("acme");
  expect(sharedStore.get(localFileBufferModeAtom)).toBe("mediapackage");
  expect([sharedStore.get(drmChoiceAtom), sharedStore.get(forensicChoiceAtom)]).toEqual([true, false]);
  expect(sessionStorage.getItem("isDrmPopup")).toBe("1");
  expect(window.location.href).toMatch(/\/web\/meeting\/7\?x=1#tab=2$/);

  sharedStore.set(currentWorkspaceSlugAtom, "bolt");
  expect(sharedStore.get(drmChoiceAtom)).toBeNull();
});

test("leads no member of an organisation to the personal workspace, which enforces nothing", () => {
  sharedStore.set(storedWorkspaceSlugAtom, "cove");
  sharedStore.set(currentWorkspaceSlugAtom, "cove");
  applyHashParams("#workspaceSlug=me&drm=0");
  expect(sharedStore.get(storedWorkspaceSlugAtom)).toBe("cove");
  expect(sharedStore.get(drmChoiceAtom), "a choice for the other workspace").toBeNull();
  applyHashParams("#workspaceSlug=me&drm=1");
  expect(sharedStore.get(drmChoiceAtom), "nothing that was to be protected goes out without").toBe(true);
  applyHashParams("#workspaceSlug=bolt");
  expect(sharedStore.get(storedWorkspaceSlugAtom)).toBe("bolt");
});

test("ignores other fragments and unknown values", () => {
  window.location.hash = "#part-2&x";
  applyHashParams("#drm=true");
  stripHashParams();
  expect(window.location.hash).toBe("#part-2&x");
  expect(sharedStore.get(drmChoiceAtom)).toBeNull();
});
