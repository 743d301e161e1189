// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { sharedStore } from "./sharedStore";

/** A page that is loaded anew, maybe with a link that names a workspace, and then learns who is signed in. */
async function open(userId: string, linkedSlug?: string) {
  vi.resetModules();
  const { userCell } = await import("./identityState");
  const { currentWorkspaceSlugAtom, storedWorkspaceSlugAtom } = await import("./workspaceState");
  if (linkedSlug) {
    for (const slug of [storedWorkspaceSlugAtom, currentWorkspaceSlugAtom]) sharedStore.set(slug, linkedSlug);
  }
  sharedStore.set(userCell, { id: userId, email: "" });
  return sharedStore.get(storedWorkspaceSlugAtom);
}

test("after a session that has expired, the next person doesn't work in the former one's workspace", async () => {
  localStorage.setItem("lastWorkspace", "acme");
  expect(await open("iris")).toBe("acme");
  expect(await open("iris")).toBe("acme");
  expect(await open("noel", "bolt"), "a link's").toBe("bolt");
  expect(await open("mara")).toBeNull();
  expect(await open("mara")).toBeNull();
});
