// @vitest-environment jsdom
import { focusManager, QueryClientProvider } from "@tanstack/react-query";
import type { ReactNode } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, onTestFinished, vi } from "vitest";
import { testRefusal } from "../api/testRefusal";
import type { WorkspaceRecord } from "../api/workspacesApi";
import { workspacesApi } from "../api/workspacesApi";
import { queryClient } from "../stores/queryClient";
import {
  useMembers,
  useRefreshOnReturn,
  useRevokeInvitation,
  useUpdateWorkspaceSettings,
  useWorkspace,
} from "./workspaceQueries";

function PendingInvites() {
  const { data } = useMembers("acme");
  const revoke = useRevokeInvitation("acme");
  useRefreshOnReturn("acme");
  return (
    <button type="button" onClick={() => revoke.mutate(["invite_1"])}>
      {data?.pendingInvites.length}
    </button>
  );
}

function Name() {
  const { data } = useWorkspace("acme");
  const update = useUpdateWorkspaceSettings("acme");
  return (
    <button type="button" onClick={() => update.mutate([{ name: "Acme Films" }])}>
      {data?.organization?.name}
    </button>
  );
}

function open(view: ReactNode) {
  const page = document.createElement("div");
  const root = createRoot(page);
  root.render(<QueryClientProvider client={queryClient}>{view}</QueryClientProvider>);
  onTestFinished(() => root.unmount());
  return {
    shows: (text: string) => vi.waitFor(() => expect(page.textContent).toBe(text)),
    press: () => page.querySelector("button")?.click(),
  };
}

it("takes an invitation off the list that can't be cancelled because it was accepted meanwhile", async () => {
  const invitation = { id: "invite_1", email: "ada@example.com", createdAt: 0 };
  vi.spyOn(workspacesApi, "listMembers")
    .mockResolvedValue({ members: [], pendingInvites: [] })
    .mockResolvedValueOnce({ members: [], pendingInvites: [invitation] });
  vi.spyOn(workspacesApi, "revokeInvite").mockRejectedValue(testRefusal(404));
  const { press, shows } = open(<PendingInvites />);
  await shows("1");
  press();
  await shows("0");
});

it("shows who has joined when somebody comes back to the tab", async () => {
  queryClient.clear();
  const invitation = { id: "invite_1", email: "ada@example.com", createdAt: 0 };
  vi.spyOn(workspacesApi, "listMembers")
    .mockResolvedValue({ members: [], pendingInvites: [] })
    .mockResolvedValueOnce({ members: [], pendingInvites: [invitation] });
  const { shows } = open(<PendingInvites />);
  await shows("1");
  focusManager.setFocused(false);
  // As after half a minute.
  await queryClient.invalidateQueries({ refetchType: "none" });
  focusManager.setFocused(true);
  await shows("0");
});

it("shows a new name also when the response to it was lost", async () => {
  const named = (name: string): WorkspaceRecord => ({
    type: "org",
    slug: "acme",
    organization: { id: "org_acme", name, slug: "acme", status: "active" },
  });
  vi.spyOn(workspacesApi, "getWorkspace")
    .mockResolvedValue(named("Acme Films"))
    .mockResolvedValueOnce(named("Acme"));
  vi.spyOn(workspacesApi, "updateSettings").mockRejectedValue(testRefusal(502));
  const { press, shows } = open(<Name />);
  await shows("Acme");
  press();
  await shows("Acme Films");
});
