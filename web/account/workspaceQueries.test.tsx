// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { testRefusal } from "../api/testRefusal";
import { workspacesApi } from "../api/workspacesApi";
import { queryClient } from "../stores/queryClient";
import { useMembers, useRevokeInvitation } from "./workspaceQueries";

function PendingInvites() {
  const { data } = useMembers("acme");
  const revoke = useRevokeInvitation("acme");
  return (
    <button type="button" onClick={() => revoke.mutate(["invite_1"])}>
      {data?.pendingInvites.length}
    </button>
  );
}

it("takes an invitation off the list that can't be cancelled because it was accepted meanwhile", async () => {
  const invitation = { id: "invite_1", email: "ada@example.com", createdAt: 0 };
  vi.spyOn(workspacesApi, "listMembers")
    .mockResolvedValue({ members: [], pendingInvites: [] })
    .mockResolvedValueOnce({ members: [], pendingInvites: [invitation] });
  vi.spyOn(workspacesApi, "revokeInvite").mockRejectedValue(testRefusal(404));
  const page = document.createElement("div");
  const root = createRoot(page);
  root.render(
    <QueryClientProvider client={queryClient}>
      <PendingInvites />
    </QueryClientProvider>,
  );
  await vi.waitFor(() => expect(page.textContent).toBe("1"));
  page.querySelector("button")?.click();
  await vi.waitFor(() => expect(page.textContent).toBe("0"));
  root.unmount();
});
