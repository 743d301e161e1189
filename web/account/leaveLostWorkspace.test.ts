// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { userCell } from "../stores/identityState";
import { sharedStore } from "../stores/sharedStore";
import { lostWorkspaceAtom } from "../stores/workspaceState";
import { toast } from "../ui/toast";
import { leaveLostWorkspace } from "./leaveLostWorkspace";

it("names the organisation that was left to its former member, and not to the next person", () => {
  const notice = vi.spyOn(toast, "warning").mockReturnValue();
  const openPage = (id: string) => {
    notice.mockClear();
    sharedStore.set(userCell, { id, email: "" });
    return leaveLostWorkspace();
  };
  const leave = openPage("ada");
  sharedStore.set(lostWorkspaceAtom, "Acme");
  leave();
  sharedStore.set(lostWorkspaceAtom, null);
  openPage("bo")();
  expect(notice).not.toHaveBeenCalled();
  openPage("ada")();
  expect(notice).toHaveBeenCalledWith("You're no longer a member of Acme", undefined, expect.anything());
});
