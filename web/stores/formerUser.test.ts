// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { sharedStore } from "./sharedStore";

/** A page that is loaded anew, maybe with a link that names a workspace, and then learns who is signed in. */
async function open(userId: string, linkedSlug?: string) {
  vi.resetModules();
  const { userCell } = await import("./identityState");
  const { currentWorkspaceSlugAtom, setLinkedWorkspace, storedWorkspaceSlugAtom } = await import(
    "./workspaceState"
  );
  if (linkedSlug) setLinkedWorkspace(linkedSlug);
  // None is in effect until the page knows its user.
  sharedStore.set(currentWorkspaceSlugAtom, null);
  sharedStore.set(userCell, { id: userId, email: "" });
  return sharedStore.get(storedWorkspaceSlugAtom);
}

test("after a session that has expired, the next person doesn't find the former one's workspace and folders", async () => {
  localStorage.setItem("tessavon-workspace-is-chosen", "true");
  localStorage.setItem("lastWorkspace", "acme");
  localStorage.setItem("dam-nav-state-box", "{}");
  expect(await open("iris")).toBe("acme");
  localStorage.setItem("lastWorkspace", "bolt");
  expect(await open("iris"), "whatever is chosen in another tab").toBe("acme");
  localStorage.setItem("tessavon-last-user", "noel");
  expect(await open("noel"), "who has signed in and chosen there").toBe("bolt");
  localStorage.setItem("tessavon-last-user", "iris");
  localStorage.setItem("lastWorkspace", "acme");
  expect(await open("iris")).toBe("acme");
  expect(localStorage.getItem("dam-nav-state-box")).toBe("{}");
  expect(await open("noel", "bolt"), "a link's").toBe("bolt");
  expect(localStorage.getItem("dam-nav-state-box")).toBeNull();
  expect(await open("mara", "me"), "which protects nothing").toBeNull();
  expect(await open("mara")).toBeNull();
});

test("who signs in on the page of an expired session finds nothing of the former person", async () => {
  vi.resetModules();
  const { userCell } = await import("./identityState");
  const { queryClient } = await import("./queryClient");
  const { browserFileList, localFileListAtom } = await import("./browserFileList");
  const { noteUploadedVersion } = await import("./uploadedVersions");
  const signIn = (id: string) => {
    sharedStore.set(userCell, null);
    sharedStore.set(userCell, { id, email: "" });
    return [sharedStore.get(localFileListAtom).files.length, queryClient.getQueryData(["marks"])];
  };
  signIn("iris");
  browserFileList.addFiles([new File([], "reel.mov")]);
  queryClient.setQueryDefaults(["marks"], { gcTime: 60_000 });
  queryClient.setQueryData(["marks"], "of Iris");
  expect(signIn("iris")).toEqual([1, "of Iris"]);
  noteUploadedVersion("reel", { path: "/acme/reel.mov" });
  expect(signIn("noel")).toEqual([0, undefined]);
  noteUploadedVersion("cut", { path: "/bolt/cut.mov" });
  expect(JSON.stringify({ ...localStorage })).not.toContain("acme/");
});

test("a window's sound that was switched off stays off on the next day, but not for the next person", async () => {
  const openAs = async (id: string) => {
    vi.resetModules();
    const { shareAudioAtom } = await import("./consoleState");
    const { userCell } = await import("./identityState");
    sharedStore.set(userCell, { id, email: "" });
    return shareAudioAtom;
  };
  sharedStore.set(await openAs("iris"), false);
  expect(sharedStore.get(await openAs("iris"))).toBe(false);
  expect(sharedStore.get(await openAs("noel"))).toBe(true);
  expect(sharedStore.get(await openAs("noel"))).toBe(true);
});
